/*
 * Answers questions about rights, roles and places from the constant tables in the header. A path
 * is split into components first; check_acl_path then compares them with the known places until
 * one fits. find_role and is_superuser serve code that works out rights, while to_text puts a
 * permission into words and calls itself for nested ones.
 */
#include "access-control/privileges.hpp"

#include <algorithm>
#include <ranges>

#include "text/utf8.hpp"

namespace access_control {
namespace {

bool is_on_the_way(const std::vector<std::string_view>& path, std::string_view place) {
  std::vector<std::string_view> components = text::split(place, '/');
  return path.size() <= components.size() && std::ranges::equal(path, components | std::views::take(path.size()),
                                                                [](std::string_view name, std::string_view known) {
                                                                  return known == "*" || name == known;
                                                                });
}

std::string names_of(const router::Permission& permission) {
  std::string names;
  for (const auto& privilege : kPrivileges)
    if (permission.privileges & privilege.bit)
      names.append(names.empty() ? "" : permission.partial ? " or " : " and ").append(privilege.name);
  return names;
}

}  // namespace

std::string to_text(const router::Permission& permission) {
  using enum router::Permission::Kind;
  switch (permission.kind) {
    case superuser:
      return "superuser";
    case world:
      return "everybody";
    case anybody:
      return "any user";
    case user:
      return fmt::format("user {}", permission.name);
    case user_param:
      return fmt::format("the user in {{{}}}", permission.name);
    case group:
      return fmt::format("group {}", permission.name);
    case privilege:
      return fmt::format("{} on /{}", names_of(permission), permission.name);
    case all:
    case any:
      break;
  }
  std::string text;
  // Nested permissions end up in parentheses, which keeps mixed "and" and "or" unambiguous.
  for (const router::Permission& member : permission.inner)
    text += (text.empty() ? "" : permission.kind == all ? " and " : " or ") + to_text(member);
  return "(" + text + ")";
}

const AclRole* find_role(std::string_view name) {
  // The pointer leads into a constant table, so it stays valid; null means an unknown name.
  auto found = std::ranges::find(kRoles, name, &AclRole::name);
  return found == kRoles.end() ? nullptr : &*found;
}

bool is_superuser(const identity::Authid& id) { return id == identity::root_authid(); }

// The components point into the path's text, which must outlive them.
std::vector<std::string_view> split_acl_path(std::string_view path) {
  std::vector<std::string_view> components = text::split(path, '/');
  std::erase(components, "");
  return components;
}

void check_acl_path(std::string_view path) {
  std::vector<std::string_view> components = split_acl_path(path);
  if (std::ranges::none_of(kPlaces, [&](std::string_view place) { return is_on_the_way(components, place); }))
    throw Error("invalid acl path '{}'.", path);
}

}  // namespace access_control

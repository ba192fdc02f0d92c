/*
 * Decides whether a caller may use an API method. Superusers pass at once; for others the tree of
 * permissions is evaluated recursively, its leaves asking UserInfo or comparing ids. A privilege
 * leaf first builds its ACL path from the request's path parameters.
 */
#include "router/permission.hpp"

#include <algorithm>

#include "text/utf8.hpp"

namespace router {
namespace {

using AuthId = std::optional<std::string_view>;

// With remote = "a/b", "resource/{remote}" becomes the path resource, a, b: a value may span
// several levels of the tree. A parameter that is absent denies, even where no privilege is asked
// for.
bool holds_privileges(const Permission& permission, AuthId auth_id, const PathParameters& parameters,
                      const UserInfo& users) {
  std::vector<std::string_view> path;
  for (std::string_view piece : text::split(permission.name, '/')) {
    if (piece.starts_with('{') && piece.ends_with('}')) {
      auto parameter = parameters.find(piece.substr(1, piece.size() - 2));
      if (parameter == parameters.end()) return false;
      for (std::string_view part : text::split(parameter->second, '/')) path.push_back(part);
    } else if (!piece.empty()) {  // "" is the root
      path.push_back(piece);
    }
  }
  if (!auth_id) return false;
  std::uint64_t held = users.lookup_privs(*auth_id, path);
  std::uint64_t common = held & permission.privileges;
  // Held 0110 and wanted 1100 share 0100: enough if partial, too little otherwise. The test of
  // held keeps an empty mask from letting in somebody without privileges on the path.
  return held != 0 && (permission.partial ? common != 0 : common == permission.privileges);
}

bool evaluate(const Permission& permission, AuthId auth_id, const PathParameters& parameters, const UserInfo& users) {
  auto inner_holds = [&](const Permission& inner) { return evaluate(inner, auth_id, parameters, users); };
  switch (permission.kind) {
    case Permission::Kind::superuser:
      return auth_id && users.is_superuser(*auth_id);
    case Permission::Kind::world:
      return true;
    case Permission::Kind::anybody:
      return auth_id.has_value();
    case Permission::Kind::user:
      // An absent id equals no name, so callers without authentication are denied.
      return auth_id == permission.name;
    case Permission::Kind::user_param: {
      auto parameter = parameters.find(permission.name);
      return auth_id && parameter != parameters.end() && *auth_id == parameter->second;
    }
    case Permission::Kind::group:
      return auth_id && users.is_group_member(*auth_id, permission.name);
    case Permission::Kind::privilege:
      return holds_privileges(permission, auth_id, parameters, users);
    case Permission::Kind::all:
      // An empty list holds here, but not for any.
      return std::ranges::all_of(permission.inner, inner_holds);
    case Permission::Kind::any:
      return std::ranges::any_of(permission.inner, inner_holds);
  }
  return false;
}

}  // namespace

bool check_api_permission(const Permission& permission, AuthId auth_id, const PathParameters& parameters,
                          const UserInfo& users) {
  return (auth_id && users.is_superuser(*auth_id)) || evaluate(permission, auth_id, parameters, users);
}

}  // namespace router

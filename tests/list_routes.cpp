// Prints every method of the API, one a line, with tabs between: verb, URL, right, daemon, description.
#include "access-control/privileges.hpp"
#include "json/writer.hpp"
#include "server/api/root.hpp"

using namespace router;

namespace {

std::string names_of(const Permission& permission) {
  std::string names;
  for (const auto& privilege : access_control::kPrivileges)
    if (permission.privileges & privilege.bit)
      names.append(names.empty() ? "" : permission.partial ? " or " : " and ").append(privilege.name);
  return names;
}

std::string to_text(const Permission& permission) {
  using enum Permission::Kind;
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
  for (const Permission& member : permission.inner)
    text += (text.empty() ? "" : permission.kind == all ? " and " : " or ") + to_text(member);
  return "(" + text + ")";
}

void list(const Router& router, const std::string& url) {
  for (const auto& [verb, method] :
       {std::pair("GET", router.get), {"PUT", router.put}, {"POST", router.post}, {"DELETE", router.del}})
    if (method)
      fmt::print("{}\t{}\t{}\t{}\t{}\n", verb, url.empty() ? "/" : url, to_text(*method->access),
                 method->is_protected ? "zek-privd" : "zek-apid", json::quoted(method->description));
  for (const Subdirectory& child : router.subdirectories) list(*child.router, fmt::format("{}/{}", url, child.name));
  if (router.match_all.router) list(*router.match_all.router, fmt::format("{}/{{{}}}", url, router.match_all.name));
}

}  // namespace

int main() { list(api::root, ""); }

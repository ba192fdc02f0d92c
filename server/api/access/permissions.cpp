// What somebody may do, and where.
#include <set>

#include "access-control/user_info.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/acl_path.hpp"
#include "server/api/returning.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::AclTreeNode;
using access_control::CachedUserInfo;
using identity::Authid;

struct ListPermissions {
  std::optional<Authid> auth_id;
  std::optional<std::string> path;

  // The path must fit the ACL path schema. Without auth_id the caller asks about himself.
  static constexpr auto fields() {
    return Fields{field<&ListPermissions::auth_id>(), field<&ListPermissions::path>(kAclPathSchema)};
  }
};

using PrivilegeMap = std::map<std::string, bool>;  // privilege to whether it is also held below the path

// Adds the full path of each node below this one, depth first. From the root with prefix "", a
// child "datastore" holding "a" gives "/datastore/a" and then "/datastore".
void collect_acl_paths(const AclTreeNode& node, const std::string& prefix, std::set<std::string>& paths) {
  for (const auto& [name, child] : node.children) {
    std::string path = prefix + "/" + name;
    // Recurse before the insert, which moves the path away.
    collect_acl_paths(child, path, paths);
    paths.insert(std::move(path));
  }
}

// A user sees himself and his own tokens. A token sees itself, but neither its owner nor its
// sibling tokens, unless it holds the audit privilege on access.
bool may_see(const CachedUserInfo& users, const Authid& caller, const Authid& target) {
  return target == caller || (target.is_token() && !caller.is_token() && target.user == caller.user) ||
         users.holds(caller, "access", access_control::kAccessAudit);
}

std::map<std::string, PrivilegeMap> list_permissions(ListPermissions parameters, RpcEnvironment env) {
  Authid caller = access_control::caller_of(env);
  auto users = CachedUserInfo::load();
  Authid target = parameters.auth_id.value_or(caller);
  if (!may_see(*users, caller, target)) throw Error("not allowed to list permissions of {}", target.to_string());

  std::set<std::string> paths;
  if (parameters.path) {
    // A path that was asked for is looked up even if no ACL entry names it.
    paths.insert(*parameters.path);
  } else {
    // These are reported even where the tree has no node for them. The set drops duplicates.
    paths = {"/", "/access", "/resource", "/system"};
    // The empty prefix makes the children start with a single slash. The root itself is not
    // collected, hence "/" above.
    collect_acl_paths(*access_control::cached_acl_tree()->find({}), "", paths);
  }
  std::map<std::string, PrivilegeMap> permissions;
  for (const std::string& path : paths) {
    auto [held, propagated] = users->lookup_privs_details(target, access_control::split_acl_path(path));
    // Paths without any privilege are left out, so the answer may be an empty map.
    if (!held) continue;
    PrivilegeMap& privileges = permissions[path];
    // With held 0b110 and propagated 0b010, the second bit's name maps to true and the third's to
    // false.
    for (const auto& [name, bit] : access_control::kPrivileges)
      if (held & bit) privileges.emplace(name, propagated & bit);
  }
  return permissions;
}

}  // namespace

// The keys are ACL paths, which can't be listed as fixed properties.
static constexpr Schema kPermissions{
    ObjectSchema{.description = "Map of ACL path to Map of privilege to propagate bit", .additional_properties = true}};
// Open to anybody here because may_see decides inside the handler.
static constexpr ApiMethod kList = returning(
    kPermissions,
    api_method<list_permissions>(
        {.description = "List permissions of given or currently authenticated user / API token.\n\nOptionally limited "
                        "to specific path.",
         .access = &anybody,
         .access_description = "Requires Access.Audit on '/access', limited to own privileges otherwise."}));

constinit const Router permissions{.get = &kList};

}  // namespace api

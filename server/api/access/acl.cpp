// Who has which role where. Users without a right on the list see and edit the entries of their own API tokens.
#include <ranges>

#include "access-control/user_info.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/acl_path.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::AclTreeNode;
using access_control::CachedUserInfo;
using identity::Authid;

enum class AclUgidType { user, group };
// The parameter only selects the overload; its value isn't used.
constexpr auto words(AclUgidType) {
  return enumeration({{"user", "An entry for a user (or token)."}, {"group", "An entry for a group."}});
}

// One role of one user, token or group at one path, so somebody with two roles at a path gets two
// of these.
struct AclEntry {
  std::string path, ugid;
  AclUgidType ugid_type = AclUgidType::user;
  bool propagate = true;
  std::string roleid;

  // Keeps ugid_type as it is spelt; in the other records underscores become hyphens, as in
  // all-for-authid.
  static constexpr bool keeps_underscores = true;
  static constexpr RecordOptions options{.description = "Access control list entry."};
  static constexpr auto fields() {
    return Fields{
        field<&AclEntry::path>(kAclPathSchema), field<&AclEntry::ugid>("User or Group ID."),
        field<&AclEntry::ugid_type>("Type of the 'ugid' property in the ACL entry list."),
        field<&AclEntry::propagate>("Allow to propagate (inherit) permissions.", BooleanSchema{.default_value = true}),
        field<&AclEntry::roleid>("A role represented as a string.")};
  }
};

struct ReadAcl {
  std::optional<std::string> path;
  bool exact = false;
  bool all_for_authid = false;

  static constexpr RecordOptions options{.description = "Get ACL entries, can be filter by path."};
  static constexpr auto fields() {
    return Fields{
        field<&ReadAcl::path>(kAclPathSchema),
        field<&ReadAcl::exact>("If set, returns only ACL for the exact path.", BooleanSchema{.default_value = false})
            .defaulted(),
        field<&ReadAcl::all_for_authid>(
            "Whether to return all ACL entries for the exact current authid only. All ACL entries will appear as "
            "`AclUgidType::User` ACLs, regardles of whether they are stored as user or group entries. Hence, when "
            "using this parameter this endpoint cannot be used to retrieve information for updating the ACL tree "
            "directly.",
            BooleanSchema{.default_value = false})
            .defaulted()};
  }
};

struct UpdateAcl {
  std::string path, role;
  bool propagate = true;
  // Both this and the group are optional for the schema. update_acl() and check_own_token() decide
  // what must be given, each with its own message.
  std::optional<Authid> auth_id;
  std::optional<std::string> group;
  // Called "delete" by clients, a word that C++ reserves.
  bool is_deletion = false;
  std::optional<std::string> digest;

  // Any characters but white space, colons, slashes and control characters; the schema below adds
  // the length, 3 to 64.
  static constexpr text::Regex kGroupPattern{R"(^(?:[^\s:\/\x00-\x1F\x7F]+)$)"};
  static constexpr StringSchema kGroup{.min_length = 3, .max_length = 64, .format = &kGroupPattern};

  static constexpr RecordOptions options{.description = "Update ACL"};
  static constexpr auto fields() {
    return Fields{
        field<&UpdateAcl::path>(kAclPathSchema),
        field<&UpdateAcl::role>("Name of a role that the auth id will be granted."),
        field<&UpdateAcl::propagate>("Allow to propagate (inherit) permissions.", BooleanSchema{.default_value = true})
            .defaulted(),
        field<&UpdateAcl::auth_id>(),
        field<&UpdateAcl::group>("Group ID", kGroup),
        field<&UpdateAcl::is_deletion>("Remove permissions (instead of adding it).",
                                       BooleanSchema{.default_value = false})
            .named("delete")
            .defaulted(),
        field<&UpdateAcl::digest>(kDigest)};
  }
};

// Flattens a part of the ACL tree into a list, leaving out what the caller may not see. It keeps
// references to the parameters and the caller, so both must outlive it.
class AclList {
 public:
  AclList(const ReadAcl& parameters, const Authid& caller, bool sees_all)
      : parameters_(parameters), caller_(caller), sees_all_(sees_all) {}

  // A node's entries stand before those below it.
  void add(const AclTreeNode& node, const std::string& path) {
    // Here sees_all_ isn't asked, since the roles are the caller's own. They are listed under his
    // name as user entries, wherever they come from.
    if (parameters_.all_for_authid) {
      add_roles(path, caller_.to_string(), AclUgidType::user, node.extract_roles(caller_, true));
    } else {
      // Without the right on the list, a@zek sees the entries of a@zek!t, but neither those of
      // a@zek himself nor those of b@zek!t.
      for (const auto& [id, roles] : node.users)
        if (sees_all_ || (id.is_token() && id.user == caller_.user))
          add_roles(path, id.to_string(), AclUgidType::user, roles);
      if (sees_all_)
        for (const auto& [group, roles] : node.groups) add_roles(path, group, AclUgidType::group, roles);
    }
    if (parameters_.exact) return;
    // The root's path is replaced by nothing, so its child becomes "/access" and not "//access";
    // below that, "/access" and "users" give "/access/users".
    for (const auto& [name, child] : node.children | std::views::reverse)
      add(child, fmt::format("{}/{}", path == "/" ? "" : path, name));
  }

  std::vector<AclEntry> entries;

 private:
  void add_roles(const std::string& path, const std::string& ugid, AclUgidType type,
                 const access_control::RoleMap& roles) {
    for (const auto& [role, propagates] : roles) entries.push_back({path, ugid, type, propagates, role});
  }

  const ReadAcl& parameters_;
  const Authid& caller_;
  const bool sees_all_;
};

// Answers with the entries at a path and below it. Lacking the right to audit narrows the list but
// is no error.
std::vector<AclEntry> read_acl(ReadAcl parameters, RpcEnvironment env) {
  Authid caller = access_control::caller_of(env);
  bool sees_all = CachedUserInfo::load()->holds(caller, "access/acl", access_control::kAccessAudit);
  auto [tree, digest] = access_control::acl_config.read();
  // Without a path the list starts at the root, and so covers the whole tree unless exact is set.
  std::string path = parameters.path.value_or("/");
  const AclTreeNode* node = tree.find(access_control::split_acl_path(path));
  // A path that has no node gives an empty list without a digest.
  if (!node) return {};
  // Set before the next return, so a token that sees nothing still gets the digest.
  env.set_result_attribute("digest", digest);
  if (!sees_all && !parameters.all_for_authid && caller.is_token()) return {};  // tokens have no tokens
  AclList list(parameters, caller, sees_all);
  list.add(*node, path);
  // A member isn't moved on return by itself; without std::move the whole list would be copied.
  return std::move(list.entries);
}

// What somebody without the right to modify the ACL may still do: a@zek may change entries of
// a@zek!t, but not of a@zek, b@zek!t or a group. The order matters, as the last two checks read
// auth_id, which the second has found to be there.
void check_own_token(const Authid& caller, const UpdateAcl& parameters) {
  if (parameters.group) throw Error("Unprivileged users are not allowed to create group ACL item.");
  if (!parameters.auth_id) throw Error("Unprivileged user needs to provide auth_id to update ACL item.");
  if (caller.is_token()) throw Error("Unprivileged API tokens can't set ACL items.");
  if (!parameters.auth_id->is_token()) throw Error("Unprivileged users can only set ACL items for API tokens.");
  if (parameters.auth_id->user != caller.user)
    throw Error("Unprivileged users can only set ACL items for their own API tokens.");
}

// Every request reads them all, so nobody may have them without end.
constexpr std::size_t kMostEntries = 10'000;

// Adds up the roles of a user and all his tokens in a node and everything below it. Two roles of
// his own at the root and one of a token further down make 3. Entries for groups don't count.
std::size_t count_entries(const AclTreeNode& node, const identity::Userid& user) {
  std::size_t count = 0;
  for (const auto& [id, roles] : node.users)
    if (id.user == user) count += roles.size();
  for (const auto& [_, child] : node.children) count += count_entries(child, user);
  return count;
}

// Adds or removes one role at one path. The role and the caller's right are checked first, before
// any lock is taken; what depends on the stored users and entries is checked inside the edit.
void update_acl(UpdateAcl parameters, RpcEnvironment env) {
  if (!access_control::find_role(parameters.role))
    throw Error("Role does not exist, please make sure to specify a valid role!");
  Authid caller = access_control::caller_of(env);
  if (!CachedUserInfo::load()->holds(caller, "access/acl", access_control::kAccessModify))
    check_own_token(caller, parameters);
  // Only callers with the right to modify get here without an auth_id; check_own_token() has
  // refused the others.
  if (!parameters.auth_id)
    throw Error(parameters.group ? "parameter 'group' - groups are currently not supported"
                                 : "missing 'auth-id' parameter");
  const Authid& id = *parameters.auth_id;
  // Taken before the edit begins and held until the function returns, so the user found below is
  // still there when his entry is written.
  const auto users_lock = access_control::user_config.lock();  // no right outlives a user who is being deleted
  access_control::acl_config.edit(parameters.digest, [&](access_control::AclTree& tree) {
    // What is in the list already may be taken away, whatever it speaks of.
    if (!access_control::cached_user_config()->find(id.to_string()) && !(parameters.is_deletion && tree.mentions(id)))
      throw Error(id.is_token() ? "no such API token" : "no such user.");
    // An entry at a path that is in the tree can be deleted even if the path would no longer pass
    // the check. Adding always needs a valid path.
    if (!parameters.is_deletion || !tree.find(access_control::split_acl_path(parameters.path)))
      access_control::check_acl_path(parameters.path);
    // Returns before the count, so somebody at the limit can still have entries removed.
    if (parameters.is_deletion) return tree.delete_user_role(parameters.path, id, parameters.role);
    tree.insert_user_role(parameters.path, id, parameters.role, parameters.propagate);
    // Counted after the insert and from the root, which is the empty path: a total of 10,000
    // passes and 10,001 is refused. This relies on edit() not storing the tree when the callback
    // throws.
    if (count_entries(*tree.find(access_control::AclPath()), id.user) > kMostEntries)
      throw Error("{} and his API tokens have {} ACL entries, and can't get more", id.user.to_string(), kMostEntries);
  });
}

}  // namespace

// Open to anybody logged in, because read_acl() itself limits what is shown.
static constexpr ApiMethod kRead = api_method<read_acl>(
    {.description = "Get ACL entries, can be filter by path.",
     .access = &anybody,
     .access_description =
         "Returns all ACLs if a user has sufficient privileges on this endpoint. Otherwise it is limited to the user's "
         "API tokens. However, if `all-for-authid` is specified, all ACLs of the current Authid will be returned, "
         "whether the Authid has privileges to list other ACLs here or not."});
// Likewise open, with the decision left to update_acl(), which needs the parameters to tell whose
// token is meant.
static constexpr ApiMethod kUpdate =
    api_method<update_acl>({.description = "Update ACL",
                            .access = &anybody,
                            .access_description = "Requires sufficient permissions to edit the ACL, otherwise only "
                                                  "editing the current user's API token permissions is allowed.",
                            .is_protected = true});

constinit const Router acl{.get = &kRead, .put = &kUpdate};

}  // namespace api

/*
 * Keeps roles in a tree with one node for each path component, and converts it from and to the
 * text of the configuration file. Parsing passes each line to the same insert methods that serve
 * single changes. Questions about rights start from roles(), which picks the deciding node;
 * lookup_privs turns its roles into bits and limits a token by its owner, and check_privs compares
 * these with what is required. any_privs_below also searches the nodes under a path.
 */
#include "access-control/acl_tree.hpp"

#include <ranges>
#include <set>

#include "config/cached_file.hpp"
#include "text/utf8.hpp"

namespace access_control {
namespace {

using identity::Authid;

using Names = std::set<std::string>;

// One line for all subjects that hold the same roles with the same flag at the same path.
void write_lines(std::string& out, const AclTreeNode& node, std::string_view path, bool propagate) {
  // Grouping twice merges lines: if a@dir and b@dir both hold Administrator and Auditor here, each
  // role first maps to the same two subjects, and their joined text then collects both roles for
  // one line. A comma in a name would make that text ambiguous; the insert methods refuse it.
  std::map<std::string, Names> subjects_of_role;
  auto add = [&](const std::string& subject, const RoleMap& roles) {
    for (const auto& [role, propagates] : roles)
      if (propagates == propagate) subjects_of_role[role].insert(subject);
  };
  for (const auto& [id, roles] : node.users)
    if (!is_superuser(id)) add(id.to_string(), roles);  // has every right without an entry
  for (const auto& [group, roles] : node.groups) add("@" + group, roles);

  std::map<std::string, Names> roles_of_subjects;
  for (const auto& [role, subjects] : subjects_of_role)
    roles_of_subjects[fmt::format("{}", fmt::join(subjects, ","))].insert(role);
  for (const auto& [subjects, roles] : roles_of_subjects)
    out += fmt::format("acl:{:d}:{}:{}:{}\n", propagate, path.empty() ? "/" : path, subjects, fmt::join(roles, ","));
}

// Sorted maps, and flag 0 before flag 1, keep the order stable. A node without roles writes
// nothing, so it is gone after the next parse.
void write_node(std::string& out, const AclTreeNode& node, const std::string& path) {
  write_lines(out, node, path, false);
  write_lines(out, node, path, true);
  for (const auto& [name, child] : node.children) write_node(out, child, path + "/" + name);
}

// Takes out this exact id. Tokens of a user are ids of their own and keep their entries.
void delete_below(AclTreeNode& node, const Authid& id) {
  for (auto& [_, child] : node.children) delete_below(child, id);
  node.users.erase(id);
}

std::uint64_t privileges_of(const RoleMap& roles) {
  std::uint64_t all = 0;
  for (const auto& [name, _] : roles)
    if (const AclRole* role = find_role(name)) all |= role->privileges;
  return all;
}

// What somebody holds in a place.
struct Holder {
  // A reference, so the id must outlive the holder.
  const Authid& id;
  std::uint64_t held;

  // In this child of it, or below the child.
  Holder at(const AclTreeNode& child, bool leaf) const {
    // Any role in the child replaces what came from above, as in roles(); without one the holder
    // keeps what it had.
    const RoleMap roles = child.extract_roles(id, leaf);
    return {id, roles.empty() ? held : privileges_of(roles)};
  }
};

bool both_hold_any_below(const AclTreeNode& node, const Holder& one, const Holder& other, std::uint64_t privileges) {
  return std::ranges::any_of(node.children | std::views::values, [&](const AclTreeNode& child) {
    // On the child itself, roles that do not propagate count too; below it they do not. So the two
    // are asked separately, and the second result goes down the recursion. It is tested even for a
    // child without children, since a propagating role also covers paths that have no node.
    if (one.at(child, true).held & other.at(child, true).held & privileges) return true;
    const Holder one_below = one.at(child, false), other_below = other.at(child, false);
    return (one_below.held & other_below.held & privileges) != 0 ||
           both_hold_any_below(child, one_below, other_below, privileges);
  });
}

std::vector<std::string_view> trimmed_pieces(std::string_view list) {
  std::vector<std::string_view> pieces = text::split(list, ',');
  for (std::string_view& piece : pieces) piece = text::trim(piece);
  return pieces;
}

// The file separates subjects by commas and marks groups with "@": such a name would give its roles to somebody else.
void refuse_ambiguous(std::string_view subject, bool is_group) {
  // A group may begin with "@": "@x" is written as "@@x", and reading drops one.
  if (subject.find(',') != subject.npos || (!is_group && subject.starts_with('@')))
    throw Error::http(400, "'{}' cannot have an entry in the access control list", subject);
}

}  // namespace

RoleMap AclTreeNode::extract_roles(const Authid& id, bool leaf) const {
  RoleMap out;
  if (auto user = users.find(id); user != users.end())
    std::ranges::copy_if(user->second, std::inserter(out, out.end()),
                         [&](const auto& role) { return leaf || role.second; });
  return out;
}

AclTree AclTree::parse(std::string_view path, std::string_view text) {
  AclTree tree;
  std::size_t number = 0;
  for (std::string_view line : text::split_lines(text)) {
    ++number;
    line = text::trim(line);
    if (line.empty()) continue;
    try {
      // One bad line fails the whole parse, so nobody gets half a list.
      tree.add_line(line);
    } catch (const Error& error) {
      throw Error("unable to parse acl config {}, line {} - {}", text::quoted(path), number, error.message());
    }
  }
  return tree;
}

void AclTree::add_line(std::string_view line) {
  std::vector<std::string_view> items = text::split(line, ':');
  if (items.size() != 5) throw Error("wrong number of items.");
  if (items[0] != "acl") throw Error("line does not start with 'acl'.");
  if (items[1] != "0" && items[1] != "1") throw Error("expected '0' or '1' for propagate flag.");
  bool propagate = items[1] == "1";
  get_or_insert(items[2]);
  // Each subject gets each role: two subjects and two roles make four entries. A later line with
  // the same path, subject and role overwrites the flag.
  for (std::string_view subject : trimmed_pieces(items[3]))
    for (std::string_view role : trimmed_pieces(items[4])) {
      if (!find_role(role)) throw Error("unknown role '{}'", role);
      if (subject.starts_with('@')) {
        insert_group_role(items[2], subject.substr(1), role, propagate);
      } else {
        insert_user_role(items[2], Authid::parse(subject), role, propagate);
      }
    }
}

std::string AclTree::to_string() const {
  std::string out;
  write_node(out, root_, "");
  return out;
}

AclTreeNode& AclTree::get_or_insert(std::string_view path) {
  AclTreeNode* node = &root_;
  // Missing nodes are made on the way. Empty components are dropped, so /a//c and a/c/ share a
  // node.
  for (std::string_view component : split_acl_path(path)) node = &node->children[std::string(component)];
  return *node;
}

// Callers may join several names to one component.
const AclTreeNode* AclTree::find(AclPath path) const {
  const AclTreeNode* node = &root_;
  for (std::string_view component : path)
    for (std::string_view name : text::split(component, '/')) {
      auto child = node->children.find(name);
      if (child == node->children.end()) return nullptr;
      node = &child->second;
    }
  return node;
}

static bool has_entry(const AclTreeNode& node, const Authid& id) {
  return node.users.contains(id) || std::ranges::any_of(node.children | std::views::values,
                                                        [&](const auto& child) { return has_entry(child, id); });
}

bool AclTree::mentions(const Authid& id) const { return has_entry(root_, id); }

AclTreeNode* AclTree::find(std::string_view path) {
  // Casting const away is allowed here, as this overload is called on a tree that is not const.
  return const_cast<AclTreeNode*>(std::as_const(*this).find(split_acl_path(path)));
}

void AclTree::insert_user_role(std::string_view path, const Authid& id, std::string_view role, bool propagate) {
  // Refused before the path is made, so a rejected name leaves the tree unchanged.
  refuse_ambiguous(id.to_string(), false);
  get_or_insert(path).users[id].insert_or_assign(std::string(role), propagate);
}

void AclTree::insert_group_role(std::string_view path, std::string_view group, std::string_view role, bool propagate) {
  refuse_ambiguous(group, true);
  get_or_insert(path).groups[std::string(group)].insert_or_assign(std::string(role), propagate);
}

static void erase_role(auto& subjects, const auto& subject, std::string_view role) {
  auto roles = subjects.find(subject);
  if (roles == subjects.end()) return;
  if (auto found = roles->second.find(role); found != roles->second.end()) roles->second.erase(found);
}

void AclTree::delete_user_role(std::string_view path, const Authid& id, std::string_view role) {
  if (AclTreeNode* node = find(path)) erase_role(node->users, id, role);
}

void AclTree::delete_group_role(std::string_view path, std::string_view group, std::string_view role) {
  if (AclTreeNode* node = find(path)) erase_role(node->groups, group, role);
}

void AclTree::delete_authid(const Authid& id) { delete_below(root_, id); }

RoleMap AclTree::roles(const Authid& id, AclPath path) const {
  std::vector<std::string_view> names;
  for (std::string_view component : path)
    for (std::string_view name : text::split(component, '/')) names.push_back(name);

  // Walks from the root and keeps the last set that is not empty. For /resource/r2/guest/100, r2
  // is not the last name, so a role there that does not propagate is skipped and the one from
  // above stays. Where the tree ends early, the nodes already passed decide.
  const AclTreeNode* node = &root_;
  RoleMap decisive = node->extract_roles(id, names.empty());
  for (std::size_t i = 0; i < names.size(); ++i) {
    auto child = node->children.find(names[i]);
    if (child == node->children.end()) break;
    node = &child->second;
    if (RoleMap here = node->extract_roles(id, i + 1 == names.size()); !here.empty()) decisive = std::move(here);
  }
  return decisive;
}

Privileges AclTree::lookup_privs(const Authid& id, AclPath path) const {
  if (is_superuser(id)) return {~std::uint64_t{0}, ~std::uint64_t{0}};
  Privileges found;
  for (const auto& [name, propagates] : roles(id, path)) {
    const AclRole* role = find_role(name);
    if (!role) continue;
    found.held |= role->privileges;
    if (propagates) found.propagated |= role->privileges;
  }
  if (id.is_token()) {  // never more than its owner
    // The owner's id has no token, so the recursion ends after one step.
    Privileges owner = lookup_privs({id.user, {}}, path);
    found.held &= owner.held;
    found.propagated &= owner.propagated;
  }
  return found;
}

void AclTree::check_privs(const Authid& id, AclPath path, std::uint64_t required, bool partial) const {
  std::uint64_t common = lookup_privs(id, path).held & required;
  // With nothing required, the full form passes and the partial one throws.
  if (partial ? common != 0 : common == required) return;
  std::vector<std::string_view> names;
  for (const Privilege& privilege : kPrivileges)
    if (privilege.bit & required) names.push_back(privilege.name);
  throw Error("missing permissions '{}' on '/{}'", fmt::join(names, partial ? "|" : "&"), fmt::join(path, "/"));
}

// A user may give his tokens thousands of roles, and every list of a remote asks this: each node is looked at once.
bool AclTree::any_privs_below(const Authid& id, AclPath path, std::uint64_t privileges) const {
  if (is_superuser(id)) return true;
  // The slash at the end adds an empty name that no node has. So roles() treats the path itself as
  // a place on the way and leaves out roles that do not propagate: "resource/" finds just those
  // that reach below /resource.
  const std::string below = fmt::format("{}/", fmt::join(path, "/"));
  const auto holder = [&](const Authid& who) {
    return Holder{who, privileges_of(roles(who, std::array{std::string_view(below)}))};
  };
  const Authid user{id.user, {}};
  // The rights of root@pam are in no entry, so looking them up here would find none; its token is
  // limited by its own roles alone.
  const Holder caller = holder(id), owner = is_superuser(user) ? caller : holder(user);
  // A right passed down from here holds below even where there is no node.
  if (caller.held & owner.held & privileges) return true;
  const AclTreeNode* node = find(path);
  return node && both_hold_any_below(*node, caller, owner, privileges);
}

constinit const config::ConfigFile<AclTree> acl_config{
    .path = "/etc/quorvex-fleet-console/access/acl.cfg",
    .lock_path = "/etc/quorvex-fleet-console/access/.acl.lck",
    .codec = {AclTree::parse, [](std::string_view, const AclTree& tree) { return tree.to_string(); }},
    .preset = sys::get_priv_api_readable_create_options};

std::shared_ptr<const AclTree> cached_acl_tree() {
  // One cache for the whole process, made on the first call.
  static config::CachedFile<AclTree> cache;
  return cache.get(acl_config.path, [] { return acl_config.read().value; });
}

}  // namespace access_control

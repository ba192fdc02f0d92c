// Who has which role where. Roles apply at their path and, where they propagate, below it.
#pragma once
#include <map>
#include <span>

#include "access-control/privileges.hpp"
#include "config/config_file.hpp"

namespace access_control {

using RoleMap = std::map<std::string, bool, std::less<>>;  // role to whether it propagates

struct AclTreeNode {
  std::map<identity::Authid, RoleMap> users;
  std::map<std::string, RoleMap, std::less<>> groups;  // kept, but no user is a member of any group
  std::map<std::string, AclTreeNode, std::less<>> children;

  RoleMap extract_roles(const identity::Authid& id, bool leaf) const;
};

struct Privileges {
  std::uint64_t held = 0;
  std::uint64_t propagated = 0;  // also held below the path
};

using AclPath = std::span<const std::string_view>;

class AclTree {
 public:
  static AclTree parse(std::string_view path, std::string_view text);
  std::string to_string() const;

  const AclTreeNode* find(AclPath path) const;
  bool mentions(const identity::Authid& id) const;

  // Subjects that the file could not tell from others are refused.
  void insert_user_role(std::string_view path, const identity::Authid& id, std::string_view role, bool propagate);
  void insert_group_role(std::string_view path, std::string_view group, std::string_view role, bool propagate);
  void delete_user_role(std::string_view path, const identity::Authid& id, std::string_view role);
  void delete_group_role(std::string_view path, std::string_view group, std::string_view role);
  void delete_authid(const identity::Authid& id);

  // The deepest node on the path that gives the caller any role decides alone.
  RoleMap roles(const identity::Authid& id, AclPath path) const;
  Privileges lookup_privs(const identity::Authid& id, AclPath path) const;
  void check_privs(const identity::Authid& id, AclPath path, std::uint64_t required, bool partial) const;
  bool any_privs_below(const identity::Authid& id, AclPath path, std::uint64_t privileges) const;

 private:
  AclTreeNode& get_or_insert(std::string_view path);
  AclTreeNode* find(std::string_view path);
  void add_line(std::string_view line);

  AclTreeNode root_;
};

extern const config::ConfigFile<AclTree> acl_config;

// Shared between requests; read again when the file changes.
std::shared_ptr<const AclTree> cached_acl_tree();

}  // namespace access_control

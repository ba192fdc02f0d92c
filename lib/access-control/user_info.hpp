// The rights of all callers at one moment. Every request is judged by a fresh one, so that a right that was withdrawn
// is gone with the next request.
#pragma once
#include "access-control/acl_tree.hpp"
#include "access-control/users.hpp"
#include "router/environment.hpp"
#include "router/permission.hpp"

namespace access_control {

class CachedUserInfo : public router::UserInfo {
 public:
  // Two stat calls where nothing has changed.
  static std::shared_ptr<const CachedUserInfo> load();

  CachedUserInfo(std::shared_ptr<const UserConfig> users, std::shared_ptr<const AclTree> tree)
      : users_(std::move(users)), tree_(std::move(tree)) {}

  // Whether there is a user or token of this name.
  bool knows(std::string_view auth_id) const { return users_->find(auth_id) != nullptr; }
  // Known, enabled and not expired; a token also needs an active owner.
  bool is_active(const identity::Authid& id) const;

  void check_privs(const identity::Authid& id, AclPath path, std::uint64_t required, bool partial = false) const {
    tree_->check_privs(id, path, required, partial);
  }
  // One of the privileges is enough. The path is a text like "access/users".
  bool holds(const identity::Authid& id, std::string_view path, std::uint64_t privileges) const {
    return tree_->lookup_privs(id, std::array{path}).held & privileges;
  }
  Privileges lookup_privs_details(const identity::Authid& id, AclPath path) const {
    return tree_->lookup_privs(id, path);
  }
  bool any_privs_below(const identity::Authid& id, AclPath path, std::uint64_t privileges) const {
    return tree_->any_privs_below(id, path, privileges);
  }

  // By text, as requests name their caller; who can't be parsed has no rights.
  bool is_superuser(std::string_view auth_id) const override;
  bool is_group_member(std::string_view, std::string_view) const override { return false; }  // there are no groups
  std::uint64_t lookup_privs(std::string_view auth_id, AclPath path) const override;

 private:
  std::shared_ptr<const UserConfig> users_;
  std::shared_ptr<const AclTree> tree_;
};

// Enabled and not expired.
bool is_active(const User& user);

// Who calls an API method.
identity::Authid caller_of(const router::RpcEnvironment& env);

}  // namespace access_control

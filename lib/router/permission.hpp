// Who may call an API method, as a constant expression beside the method.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace router {

struct Permission {
  enum class Kind : std::uint8_t { superuser, world, anybody, user, user_param, group, privilege, all, any };

  Kind kind;
  std::string_view name = {};  // of a user, a group or a path parameter; of a privilege, the path in the ACL tree
  std::uint64_t privileges = 0;
  bool partial = false;  // one of the privileges is enough
  std::span<const Permission> inner = {};
};

inline constexpr Permission superuser{Permission::Kind::superuser};
inline constexpr Permission world{Permission::Kind::world};      // without authentication
inline constexpr Permission anybody{Permission::Kind::anybody};  // any user or token

// privilege("resource/{remote}", kResourceAudit): braces stand for the value of a path parameter.
constexpr Permission privilege(std::string_view path, std::uint64_t privileges) {
  return {Permission::Kind::privilege, path, privileges};
}
constexpr Permission any_privilege(std::string_view path, std::uint64_t privileges) {
  return {Permission::Kind::privilege, path, privileges, true};
}
constexpr Permission only_user(std::string_view id) { return {Permission::Kind::user, id}; }
constexpr Permission user_param(std::string_view parameter) { return {Permission::Kind::user_param, parameter}; }
constexpr Permission group_member(std::string_view group) { return {Permission::Kind::group, group}; }
constexpr Permission all_of(std::span<const Permission> members) {
  return {Permission::Kind::all, {}, 0, false, members};
}
constexpr Permission any_of(std::span<const Permission> members) {
  return {Permission::Kind::any, {}, 0, false, members};
}

// What the access control knows of the users; texts that are no ids have no rights.
class UserInfo {
 public:
  virtual ~UserInfo() = default;
  virtual bool is_superuser(std::string_view auth_id) const = 0;
  virtual bool is_group_member(std::string_view user, std::string_view group) const = 0;
  virtual std::uint64_t lookup_privs(std::string_view auth_id, std::span<const std::string_view> path) const = 0;
};

using PathParameters = std::map<std::string, std::string, std::less<>>;

bool check_api_permission(const Permission& permission, std::optional<std::string_view> auth_id,
                          const PathParameters& parameters, const UserInfo& users);

}  // namespace router

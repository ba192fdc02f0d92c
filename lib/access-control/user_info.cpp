/*
 * Judges accounts and looks up their rights in one pair of user and ACL snapshots, which load()
 * takes from the caches. Ids that arrive as text are parsed first, and for a lookup a failed parse
 * means no rights, while caller_of() throws.
 */
#include "access-control/user_info.hpp"

#include "sys/time.hpp"

namespace access_control {
namespace {

// Null, as a failed lookup gives, is invalid. An unset `enable` counts as true, and an unset, zero
// or negative `expire` as never. With `expire` at 100 the account is good at 99 and no longer at
// 100.
bool is_valid(const auto* entry) {
  if (!entry || !entry->enable.value_or(true)) return false;
  std::int64_t end = entry->expire.value_or(0);
  return end <= 0 || sys::epoch_i64() < end;
}

std::optional<identity::Authid> parse(std::string_view auth_id) {
  try {
    return identity::Authid::parse(auth_id);
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace

bool is_active(const User& user) { return is_valid(&user); }

std::shared_ptr<const CachedUserInfo> CachedUserInfo::load() {
  return std::make_shared<const CachedUserInfo>(cached_user_config(), cached_acl_tree());
}

bool CachedUserInfo::is_active(const identity::Authid& id) const {
  return is_valid(users_->find<User>(id.user.to_string())) &&
         (!id.is_token() || is_valid(users_->find<ApiToken>(id.to_string())));
}

bool CachedUserInfo::is_superuser(std::string_view auth_id) const {
  auto id = parse(auth_id);
  return id && access_control::is_superuser(*id);
}

std::uint64_t CachedUserInfo::lookup_privs(std::string_view auth_id, AclPath path) const {
  auto id = parse(auth_id);
  return id ? tree_->lookup_privs(*id, path).held : 0;
}

identity::Authid caller_of(const router::RpcEnvironment& env) {
  if (!env.auth_id()) throw Error("no authid available");
  return identity::Authid::parse(*env.auth_id());
}

}  // namespace access_control

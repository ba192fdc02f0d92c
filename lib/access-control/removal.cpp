/*
 * Takes accounts out of the user and ACL configs in stages: both new texts are prepared, then
 * logins are forgotten and deleted users noted, and after that the files are replaced.
 */
#include "access-control/removal.hpp"

#include "access-control/deletions.hpp"

namespace access_control {

template <class T>
static sys::TemporaryFile prepare(const config::ConfigFile<T>& file, const T& value, const char* name) try {
  return file.prepare(value);
} catch (const std::exception&) {
  throw Error("could not store {} config: {}", name, chain(std::current_exception()));
}

void store_without_accounts(const UserConfig& users, const AclTree& acl, std::span<const identity::Authid> removed,
                            const std::function<void(const identity::Authid&)>& forget) {
  // Both are prepared before the first side effect, so a failure here has forgotten nobody.
  auto new_users = prepare(user_config, users, "user");
  auto new_acl = prepare(acl_config, acl, "acl");
  std::ranges::for_each(removed, forget);
  std::vector<identity::Userid> deleted;
  for (const identity::Authid& id : removed)
    if (!id.is_token()) deleted.push_back(id.user);
  remember_deletions(deleted);
  new_acl.replace();  // first: rights without an account would wait for the next one of that name
  new_users.replace();
}

}  // namespace access_control

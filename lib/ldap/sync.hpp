// The users of an LDAP server, brought into the user configuration.
#pragma once
#include "access-control/acl_tree.hpp"
#include "access-control/users.hpp"
#include "ldap/client.hpp"

namespace ldap_client {

// What may be said for one run; where absent, the realm's own defaults decide.
struct SyncRequestOptions {
  std::optional<zek::RemoveVanishedList> remove_vanished;
  std::optional<bool> enable_new;
};

struct UserSyncJob {
  LdapConnectionSettings connection;
  std::string realm;
  zek::SyncAttributes attributes;
  UserSearch search;
  std::vector<zek::RemoveVanished> remove_vanished;
  bool enable_new = true;
  bool dry_run = false;
};

UserSyncJob build_sync_job(const zek::AnyLdapRealm& realm, LdapConnectionSettings connection,
                           const SyncRequestOptions& options);

// Brings in what search_entries() has found. Blocks.
void execute_sync_job(const UserSyncJob& job, const std::vector<LdapEntry>& entries);

// Its step between reading the files and writing them. Logs every user that it creates, changes or removes.
void run_user_sync(const UserSyncJob& job, const std::vector<LdapEntry>& entries, access_control::UserConfig& users,
                   access_control::AclTree& acl);

}  // namespace ldap_client

// Realms whose users are on an LDAP server.
#pragma once
#include "identity/upid.hpp"
#include "ldap/sync.hpp"
#include "server/auth/realms.hpp"

namespace auth {

// The passwords with which realms log in to their server for searches, by realm. Only root reads them. Whoever
// changes them holds the lock of domains.cfg, which is this file's too.
using BindPasswords = std::map<std::string, JsonValue>;
extern const config::ConfigFile<BindPasswords> bind_passwords;

std::optional<auth_api::Secret> get_bind_password(const std::string& realm);

// Copies the users of an LDAP server into the user configuration.
struct RealmSync {
  std::string realm;
  zek::RealmType type;
  bool dry_run = false;
  ldap_client::SyncRequestOptions options;
};

// Starts the worker task and returns its identifier. Blocks.
identity::Upid start_realm_sync(RealmSync sync, const identity::Authid& caller);

}  // namespace auth

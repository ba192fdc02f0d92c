// What the console asks the LDAP servers of a realm. Every question opens connections of its own, to the first server
// that answers. All this blocks, 5 s for each server that doesn't and as long as the settings allow for all, so
// coroutines ask within async::asking_server().
#pragma once
#include "ldap/connection.hpp"

namespace ldap_client {

// Without the bind password, which is kept apart from the realm.
LdapConnectionSettings connection_settings(const zek::LdapRealmConfig& realm);
LdapConnectionSettings connection_settings(const zek::AdRealmConfig& realm);

// Throws what is wrong with new settings.
void check_connection(const LdapConnectionSettings& settings);

// The base DN that an Active Directory server has by itself.
std::string discover_base_dn(const LdapConnectionSettings& settings);

// Throws unless it is the password of exactly one user with that name.
void authenticate_user(const LdapConnectionSettings& settings, const std::string& user, const Secret& password);

struct UserSearch {
  std::vector<std::string> attributes;    // an entry needs one of them
  std::vector<std::string> user_classes;  // and is of one of these classes
  std::optional<std::string> filter;
};
std::string build_entry_search_filter(const UserSearch& search);
std::vector<LdapEntry> search_entries(const LdapConnectionSettings& settings, const UserSearch& search,
                                      std::stop_token asked);

}  // namespace ldap_client

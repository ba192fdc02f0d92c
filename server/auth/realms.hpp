// The realms of this system. "pam" and "zek" always exist; all others are sections of domains.cfg.
#pragma once
#include "access-control/sessions.hpp"
#include "auth-api/authenticator.hpp"
#include "config/config_file.hpp"
#include "identity/userid.hpp"
#include "router/environment.hpp"
#include "zek-api-types/ldap_realms.hpp"

namespace auth {

// A new kind of realm gets its record here, its word in kSections and its backend in lookup_authenticator().
using Realm = std::variant<zek::OpenIdRealmConfig, zek::LdapRealmConfig, zek::AdRealmConfig>;
using Realms = section_config::SectionConfigData<Realm>;
extern const config::ConfigFile<Realms> domains_config;

// Whoever is about to log in learns nothing of a damaged file, and the fixed realms work without it.
config::ConfigFile<Realms>::Content realms_for_strangers();

zek::RealmType type_of(const Realm& realm);

// Why there is no realm of this kind with that name.
std::string missing_realm(const Realms& realms, zek::RealmType kind, const std::string& name);

// Only one realm is the default: whoever makes another one so calls this first.
void clear_default_realm(Realms& realms);

// Reads domains.cfg unless the realm is one of the fixed two, which work when it is damaged.
std::unique_ptr<auth_api::Authenticator> lookup_authenticator(std::string_view realm);

// Throws unless it is the user's password.
Async<void> check_password(identity::Userid user, auth_api::Secret password, auth_api::ClientIp client);

// Authenticator::prepare_password() of the user's realm, unless his sessions have ended since he had this salt.
Async<auth_api::PasswordChange> prepare_password(identity::Userid user, access_control::SessionSalt salt,
                                                 auth_api::Secret password, auth_api::ClientIp client);

// The caller's address as backends get it: without the port, IPv4 in its own form.
auth_api::ClientIp client_ip(const router::RpcEnvironment& env);

}  // namespace auth

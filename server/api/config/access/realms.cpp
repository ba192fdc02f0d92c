// The realms of other systems: identity providers and LDAP servers. Secrets can be set here, and are never shown.
#include "access-control/privileges.hpp"
#include "logging/log.hpp"
#include "server/api/config/access/access.hpp"
#include "server/api/entries.hpp"
#include "server/auth/ldap.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

// The texts that differ between the kinds of realm. Methods reads them from each kind; deletion
// needs none, as one method serves all kinds.
struct Descriptions {
  std::string_view list, create, read, update;
};

constexpr std::string_view kExists = "realm '{}' already exists.";

// No server is asked for a new realm whose name is taken.
void check_name(const std::string& name) {
  // The first two names are refused whatever the file says, since it need not list them. The
  // lookup covers realms of each kind, because they share one file and so one set of names.
  if (name == "pam" || name == "zek" || auth::domains_config.read().value.find(name))
    throw ParameterError("realm", fmt::format(fmt::runtime(kExists), name));
}

// Without changes the realm is a new one and only its name is checked. With them it is the result
// of an update, which is tidied.
template <class Config>
void check_realm(Config& realm, const Update<Config>* changes) {
  if (!changes) return check_name(realm.realm);
  // Only a comment that this update gives is trimmed. One of nothing but spaces becomes empty and
  // is then dropped.
  if (changes->gives("comment") && realm.comment) {
    realm.comment = std::string(text::trim(*realm.comment));
    if (realm.comment->empty()) realm.comment.reset();
  }
  // An updated realm that isn't the default has the flag unset rather than false. An unset flag
  // doesn't equal false and passes by.
  if (realm.is_default == false) realm.is_default.reset();
}

// What the generic entry functions need to know of a realm: its file, its key and its error texts.
// The kind goes into the lookup of a missing realm, since the file holds several kinds.
template <class Config, zek::RealmType kKind>
struct RealmEntries {
  using Entry = Config;
  static constexpr auto& file = auth::domains_config;
  static constexpr auto id = &Config::realm;
  static constexpr EntryTexts texts{.exists = kExists, .not_removable = "realm '{}' does not exist."};

  static std::string missing(const auth::Realms& realms, const std::string& name) {
    return auth::missing_realm(realms, kKind, name);
  }
};

struct OpenIdRealms : RealmEntries<zek::OpenIdRealmConfig, zek::RealmType::openid> {
  static constexpr Descriptions descriptions{"List configured OpenId realms", "Create a new OpenId realm",
                                             "Read the OpenID realm configuration",
                                             "Update an OpenID realm configuration"};

  static void check(Entry& realm, const Update<Entry>* changes) { check_realm(realm, changes); }
  static void save(config::Change& change, Entry& realm, const Update<Entry>*) {
    // A realm that is to be the default takes the flag from the others within the same change, so
    // that no commit leaves two defaults.
    if (realm.is_default == true) auth::clear_default_realm(change.edit(file));
  }
};

std::string& base_dn_of(zek::LdapRealmConfig& realm, const ldap_client::LdapConnectionSettings&) {
  return realm.base_dn;
}
// Other than for LDAP, the base DN of an AD realm may be left out. One that is unset or blank is
// asked of the server and written into the realm itself, not just into the settings for the trial.
std::string& base_dn_of(zek::AdRealmConfig& realm, const ldap_client::LdapConnectionSettings& settings) {
  if (text::trim(realm.base_dn.value_or("")).empty()) realm.base_dn = ldap_client::discover_base_dn(settings);
  return *realm.base_dn;
}

template <class Config>
inline constexpr bool kIsLdap = std::same_as<Config, zek::LdapRealmConfig>;

// One implementation for LDAP and AD. They differ in their kind, their texts and the overload of
// base_dn_of that is chosen.
template <class Config>
struct LdapRealms : RealmEntries<Config, kIsLdap<Config> ? zek::RealmType::ldap : zek::RealmType::ad> {
  static constexpr Descriptions descriptions =
      kIsLdap<Config> ? Descriptions{"List configured LDAP realms", "Create a new LDAP realm",
                                     "Read the LDAP realm configuration", "Update an LDAP realm configuration"}
                      : Descriptions{"List configured AD realms", "Create a new AD realm",
                                     "Read the AD realm configuration", "Update an AD realm configuration"};

  // Settings that don't work are never stored. An empty path takes the old one away.
  static void check(Config& realm, const Update<Config>* changes) {
    // Has to come before the connection is tried, or a server would be asked about a realm whose
    // name is taken.
    check_realm(realm, changes);
    if (realm.capath == "") realm.capath.reset();
    auto settings = ldap_client::connection_settings(realm);
    settings.bind_password = realm.password;
    // An update that doesn't mention the password is tried with the stored one. A new password is
    // tried itself, and a deleted one leaves the trial without any.
    if (changes && !realm.password && !changes->deletes("password"))
      settings.bind_password = auth::get_bind_password(realm.realm);
    try {
      // Needs the bind password set above, because the discovery for AD already uses these
      // settings.
      settings.base_dn = base_dn_of(realm, settings);
      ldap_client::check_connection(settings);
    } catch (const std::exception&) {
      // The whole chain of causes goes into one message, so that the caller learns why the server
      // could not be used.
      throw Error("{}", chain(std::current_exception()));
    }
  }

  // Splits the realm from its password, which goes into a file of its own. A given password is
  // stored; a new realm without one, or an update that deletes it, erases what is kept under that
  // name. Any other update leaves the stored one alone.
  static void save(config::Change& change, Config& realm, const Update<Config>* changes) {
    if (realm.is_default == true) auth::clear_default_realm(change.edit(auth::domains_config));
    if (realm.password)
      change.edit(auth::bind_passwords)[realm.realm] = realm.password->reveal();
    else if (!changes || changes->deletes("password"))
      change.edit(auth::bind_passwords).erase(realm.realm);
    // Comes last, since the branches above still read it. From here on the realm carries no
    // password.
    realm.password.reset();
  }
};

template <class E>
std::vector<typename E::Entry> list_realms(NoParameters, RpcEnvironment env) {
  auto realms = list_entries<E>(env, [](const std::string&) { return true; });
  // The OpenID client key is a member of the entry and has to be taken out of each answer. LDAP
  // and AD passwords were separated by save.
  if constexpr (std::same_as<E, OpenIdRealms>)
    for (auto& realm : realms) realm.client_key.reset();
  return realms;
}

template <class E>
typename E::Entry read_realm(EntryId<E> at, RpcEnvironment env) {
  auto realm = get_entry<E>(std::move(at), std::move(env));
  if constexpr (std::same_as<E, OpenIdRealms>) realm.client_key.reset();
  return realm;
}

// Settings are tried out at the server before they are stored.
template <class E>
Async<void> create_realm(NewEntry<E> realm, RpcEnvironment env) {
  // This is no coroutine: its parameters end when it returns, while the work may still be waiting,
  // so the lambda needs its own copies.
  return async::asking_server([=] { add_entry<E>(realm, env); });
}

template <class E>
Async<void> update_realm(EntryUpdate<E> update, RpcEnvironment env) {
  return async::asking_server([=] { update_entry<E>(update, env); });
}

// For deletion, where the kind of the realm doesn't matter. The base lends it the file, the key
// and the texts.
struct AnyRealm : OpenIdRealms {
  static void forget(config::Change& change, const std::string& realm) try {
    change.edit(auth::bind_passwords).erase(realm);
  } catch (const std::exception&) {
    // The error ends here and the function returns normally, so a password that can't be erased
    // doesn't by itself stop the removal.
    logging::error("Could not remove stored LDAP bind password for realm {}", realm);
  }
};

constexpr Permission kMayAllocateRealms = privilege("access/domains", access_control::kRealmAllocate);
// Needed only for reading a single realm. The list asks for the right to allocate realms, like the
// methods that change something.
constexpr Permission kMayAuditRealms = privilege("access/domains", access_control::kSystemAudit);

constexpr ApiMethod kDelete = api_method<remove_entry<AnyRealm>>(
    {.description = "Remove a realm configuration", .access = &kMayAllocateRealms, .is_protected = true});

// Builds the methods and routers of one kind of realm. They are static members, so that routers
// can hold their addresses.
template <class E>
struct Methods {
  static constexpr ApiMethod kList =
      api_method<list_realms<E>>({.description = E::descriptions.list, .access = &kMayAllocateRealms});
  static constexpr ApiMethod kCreate = api_method<create_realm<E>>(
      {.description = E::descriptions.create, .access = &kMayAllocateRealms, .is_protected = true});
  static constexpr ApiMethod kRead =
      api_method<read_realm<E>>({.description = E::descriptions.read, .access = &kMayAuditRealms});
  static constexpr ApiMethod kUpdate = api_method<update_realm<E>>(
      {.description = E::descriptions.update, .access = &kMayAllocateRealms, .is_protected = true});

  static constexpr Router kRealm{.get = &kRead, .put = &kUpdate, .del = &kDelete};
  static constexpr Router kRouter{.get = &kList, .post = &kCreate, .match_all = {"realm", &kRealm}};
};

}  // namespace

constinit const Router config_openid = Methods<OpenIdRealms>::kRouter;
constinit const Router config_ldap = Methods<LdapRealms<zek::LdapRealmConfig>>::kRouter;
constinit const Router config_ad = Methods<LdapRealms<zek::AdRealmConfig>>::kRouter;

}  // namespace api

/*
 * Holds the configured realms and finds the backend that checks or changes a user's password.
 * check_password() and prepare_password() first look up the authenticator as blocking work, then
 * run it through run_on_realm(). pam and zek are chosen by name before domains.cfg is read, other
 * realms by the record type of their section. LDAP and Active Directory share one class; OpenID
 * gets one that refuses both operations.
 */
#include "server/auth/realms.hpp"

#include "http/address.hpp"
#include "logging/log.hpp"
#include "server/auth/ldap.hpp"

namespace auth {
namespace {

using auth_api::ClientIp;
using auth_api::Secret;
using zek::RealmType;

// The order must be that of the alternatives in Realm, because type_of() uses the variant's index
// here. Each word must also be a name of RealmType, since type_of() dereferences what from_name()
// finds.
constexpr auto kSections =
    section_config::section_config<Realm>({{"openid", "realm"}, {"ldap", "realm"}, {"ad", "realm"}});

// For realms whose users change their passwords elsewhere.
class ForeignAuthenticator : public auth_api::Authenticator {
 public:
  // Keeps only a view, so the text must outlive the object, as the literals passed below do.
  explicit ForeignAuthenticator(std::string_view kind) : kind_(kind) {}

  void authenticate_user(const std::string&, const Secret&, const ClientIp&) override {
    throw Error::http(501, "password authentication is not implemented for {} realms", kind_);
  }
  auth_api::PasswordChange prepare_password(const std::string&, const Secret&, const ClientIp&) override {
    throw Error::http(501, "storing passwords is not implemented for {} realms", kind_);
  }

 private:
  const std::string_view kind_;
};

// Checks passwords against the server but inherits the refusal of prepare_password(), so passwords
// of these realms can't be changed here.
class LdapAuthenticator : public ForeignAuthenticator {
 public:
  LdapAuthenticator(std::string_view kind, std::string realm, ldap_client::LdapConnectionSettings settings)
      : ForeignAuthenticator(kind), realm_(std::move(realm)), settings_(std::move(settings)) {}

  std::string server() const override { return realm_; }
  void authenticate_user(const std::string& user, const Secret& password, const ClientIp&) override {
    // Read at each login, so a changed password counts at once. This writes to the object, which
    // therefore must not serve two logins at the same time; lookup_authenticator() makes a new one
    // for each call.
    settings_.bind_password = get_bind_password(realm_);
    ldap_client::authenticate_user(settings_, user, password);
  }

 private:
  const std::string realm_;
  ldap_client::LdapConnectionSettings settings_;
};

// lookup_authenticator() picks one of these overloads by the alternative that the variant holds. A
// new kind of realm without an overload fails to compile there.
std::unique_ptr<auth_api::Authenticator> authenticator(const zek::OpenIdRealmConfig&) {
  return std::make_unique<ForeignAuthenticator>("OpenID");
}
std::unique_ptr<auth_api::Authenticator> authenticator(const zek::LdapRealmConfig& realm) {
  return std::make_unique<LdapAuthenticator>("LDAP", realm.realm, ldap_client::connection_settings(realm));
}
std::unique_ptr<auth_api::Authenticator> authenticator(const zek::AdRealmConfig& realm) {
  return std::make_unique<LdapAuthenticator>("Active Directory", realm.realm, ldap_client::connection_settings(realm));
}

}  // namespace

constinit const config::ConfigFile<Realms> domains_config{
    .path = "/etc/quorvex-fleet-console/access/domains.cfg",
    .lock_path = "/etc/quorvex-fleet-console/access/.domains.lock",
    .codec = config::sections<kSections>,
    .preset = sys::get_priv_api_readable_create_options};

config::ConfigFile<Realms>::Content realms_for_strangers() try {
  return domains_config.read();
} catch (const std::exception&) {
  // The handler returns in place of the function's body: callers get empty content, as if no realm
  // were configured, and only the log tells the reason.
  logging::error("only the realms pam and zek work: {}", chain(std::current_exception()));
  return {};
}

RealmType type_of(const Realm& realm) {
  // For an LDAP realm index() is 1, and entry 1 of kSections is "ldap", which gives
  // RealmType::ldap.
  return *schema::from_name<RealmType>(kSections.plugins[realm.index()].type_name);
}

// Meant for when the search for this kind has failed. If x is an ldap realm but was wanted as ad,
// the text is: got unexpected type 'ldap' for ad 'x'.
std::string missing_realm(const Realms& realms, RealmType kind, const std::string& name) {
  const Realm* other = realms.find(name);
  if (!other) return fmt::format("no such {} '{}'", schema::name_of(kind), name);
  return fmt::format("got unexpected type '{}' for {} '{}'", schema::name_of(type_of(*other)), schema::name_of(kind),
                     name);
}

void clear_default_realm(Realms& realms) {
  // The loop supplies the names and find() the entries to change; as the names come from the same
  // data, find() has a result for each. Only the copy in memory changes, so the caller has to save
  // it.
  for (const auto& [id, _] : realms) std::visit([](auto& config) { config.is_default.reset(); }, *realms.find(id));
}

std::unique_ptr<auth_api::Authenticator> lookup_authenticator(std::string_view realm) {
  if (realm == "pam") return auth_api::pam_authenticator();
  if (realm == "zek") return auth_api::password_authenticator();
  const Realms realms = domains_config.read().value;
  // The authenticator must not refer to realms, which ends with this call. LdapAuthenticator
  // therefore owns its name and settings.
  if (const Realm* found = realms.find(realm))
    return std::visit([](const auto& config) { return authenticator(config); }, *found);
  throw Error("unknown realm {}", realm);
}

static Async<std::shared_ptr<auth_api::Authenticator>> authenticator_of(identity::Userid user) {
  // Shared, because the callers' lambdas copy the pointer and so keep the authenticator alive
  // while they use it.
  return async::blocking([user = std::move(user)] { return std::shared_ptr(lookup_authenticator(user.realm())); });
}

Async<void> check_password(identity::Userid user, Secret password, ClientIp client) {
  const auto authenticator = co_await authenticator_of(user);
  co_await run_on_realm(*authenticator,
                        [=] { authenticator->authenticate_user(std::string(user.name()), password, client); });
}

Async<auth_api::PasswordChange> prepare_password(identity::Userid user, access_control::SessionSalt salt,
                                                 Secret password, ClientIp client) {
  const auto authenticator = co_await authenticator_of(user);
  co_return co_await run_on_realm(*authenticator, [=] {
    access_control::check_session_salt(user, salt);  // others may have held the realm for long
    return authenticator->prepare_password(std::string(user.name()), password, client);
  });
}

ClientIp client_ip(const router::RpcEnvironment& env) {
  namespace ip = boost::asio::ip;
  const auto& client = env.client_address();
  if (!client) return std::nullopt;
  // An IPv4 client on an IPv6 socket appears with the prefix ::ffff:, which is dropped so that he
  // has the same spelling either way. The order of the tests matters: to_v6() throws for an IPv4
  // address.
  bool is_mapped = client->ip.is_v6() && client->ip.to_v6().is_v4_mapped();
  return is_mapped ? ip::make_address_v4(ip::v4_mapped, client->ip.to_v6()).to_string() : client->ip.to_string();
}

}  // namespace auth

#include "server/auth/realms.hpp"

#include "http/address.hpp"

namespace auth {
namespace {

using auth_api::ClientIp;
using auth_api::Secret;
using zek::RealmType;

constexpr auto kSections = section_config::section_config<Realm>({{"openid", "realm"}});

class OpenIdAuthenticator : public auth_api::Authenticator {
  void authenticate_user(const std::string&, const Secret&, const ClientIp&) override {
    throw Error::http(501, "password authentication is not implemented for OpenID realms");
  }
  void store_password(const std::string&, const Secret&, const ClientIp&) override {
    throw Error::http(501, "storing passwords is not implemented for OpenID realms");
  }
  void remove_password(const std::string&) override {
    throw Error::http(501, "removing passwords is not implemented for OpenID realms");
  }
};

}  // namespace

constinit const config::ConfigFile<Realms> domains_config{
    .path = "/etc/quorvex-fleet-console/access/domains.cfg",
    .lock_path = "/etc/quorvex-fleet-console/access/.domains.lock",
    .codec = config::sections<kSections>,
    .preset = sys::get_priv_api_readable_create_options};

RealmType type_of(const Realm& realm) {
  return *schema::from_name<RealmType>(kSections.plugins[realm.index()].type_name);
}

void clear_default_realm(Realms& realms) {
  for (const auto& [id, _] : realms) std::visit([](auto& config) { config.is_default.reset(); }, *realms.find(id));
}

std::unique_ptr<auth_api::Authenticator> lookup_authenticator(std::string_view realm) {
  if (realm == "pam") return auth_api::pam_authenticator();
  if (realm == "zek") return auth_api::password_authenticator();
  Realms realms = domains_config.read().value;
  if (realms.find<zek::OpenIdRealmConfig>(realm)) return std::make_unique<OpenIdAuthenticator>();
  throw Error("unknown realm {}", realm);
}

void authenticate_realm_user(const identity::Userid& user, const Secret& password, const ClientIp& client) {
  lookup_authenticator(user.realm())->authenticate_user(std::string(user.name()), password, client);
}

ClientIp client_ip(const router::RpcEnvironment& env) {
  namespace ip = boost::asio::ip;
  const auto& client = env.client_address();
  if (!client) return std::nullopt;
  bool is_mapped = client->ip.is_v6() && client->ip.to_v6().is_v4_mapped();
  return is_mapped ? ip::make_address_v4(ip::v4_mapped, client->ip.to_v6()).to_string() : client->ip.to_string();
}

}  // namespace auth

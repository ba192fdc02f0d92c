#include "zek-api-types/directory_realms.hpp"

using namespace schema;

namespace zek {
namespace {

constexpr Schema kUserClass{StringSchema{.description = "user class"}};
constexpr Schema kUserClasses{ArraySchema{"Array of user classes", &kUserClass, 1, {}}};

constexpr StringSchema kMode{.default_value = "ldap",
                             .format = std::span<const EnumValueEntry>(words_of<LdapConnectionType>.entries)};

constexpr std::string_view kBaseDn = "LDAP Domain";

struct Texts {
  std::string_view server, fallback, port, deleted_attributes;
};

constexpr auto shared_fields(const Texts& texts) {
  using T = DirectoryRealm;
  return Fields{
      field<&T::realm>(kRealmName).fixed(),
      field<&T::server1>(texts.server),
      field<&T::server2>(texts.fallback).when_deleted(texts.fallback),
      field<&T::port>(texts.port, IntegerSchema{.minimum = 0, .maximum = 65535}).when_deleted("Port"),
      field<&T::comment>(kRealmComment).when_deleted("Comment"),
      field<&T::is_default>("True if you want this to be the default realm selected on login.",
                            BooleanSchema{.default_value = false})
          .named("default")
          .when_deleted("Is default realm"),
      field<&T::mode>("LDAP connection type", kMode).when_deleted("Mode (ldap, ldap+starttls or ldaps),"),
      field<&T::verify>("Verify server certificate", BooleanSchema{.default_value = false})
          .when_deleted("Verify server certificate"),
      field<&T::capath>("CA certificate to use for the server. The path can point to\n"
                        "either a file, or a directory. If it points to a file,\n"
                        "the PEM-formatted X.509 certificate stored at the path\n"
                        "will be added as a trusted certificate.\n"
                        "If the path points to a directory,\n"
                        "the directory replaces the system's default certificate\n"
                        "store at `/etc/ssl/certs` - Every file in the directory\n"
                        "will be loaded as a trusted certificate."),
      field<&T::bind_dn>(kBaseDn).named("bind-dn").when_deleted("Bind Domain"),
      field<&T::filter>("Custom LDAP search filter for user sync").when_deleted("User filter"),
      field<&T::sync_defaults_options>(
          "sync defaults options", StringSchema{.format = PropertyStringFormat{&SyncDefaultsOptions::record.schema}})
          .named("sync-defaults-options")
          .when_deleted("Default options for user sync"),
      field<&T::sync_attributes>(
          "Comma-separated list of key=value pairs for specifying which LDAP attributes map to which tarn user field. "
          "For example, to map the LDAP attribute ``mail`` to tarn's ``email``, write ``email=mail``.",
          StringSchema{.format = PropertyStringFormat{&SyncAttributes::record.schema}})
          .named("sync-attributes")
          .when_deleted(texts.deleted_attributes),
      field<&T::user_classes>(
          "Comma-separated list of allowed objectClass values for user synchronization. For instance, if "
          "``user-classes`` is set to ``person,user``, then user synchronization will consider all LDAP entities where "
          "``objectClass: person`` `or` ``objectClass: user``.",
          StringSchema{.default_value = "inetorgperson,posixaccount,person,user",
                       .format = PropertyStringFormat{&kUserClasses}})
          .named("user-classes")
          .when_deleted("User classes")};
}

constexpr Fields kAttributes{
    field<&SyncAttributes::email>("Name of the LDAP attribute containing the user's email address"),
    field<&SyncAttributes::firstname>("Name of the LDAP attribute containing the user's first name"),
    field<&SyncAttributes::lastname>("Name of the LDAP attribute containing the user's last name")};

constexpr Fields kDefaults{field<&SyncDefaultsOptions::enable_new>("Enable new users after sync").named("enable-new"),
                           field<&SyncDefaultsOptions::remove_vanished>(kRemoveVanished).named("remove-vanished")};

constexpr Fields kLdap{
    shared_fields({"LDAP server address", "Fallback LDAP server address", "Port",
                   "user attributes to sync with LDAP attributes"}),
    field<&LdapRealmConfig::base_dn>(kBaseDn).named("base-dn"),
    field<&LdapRealmConfig::user_attr>("Username attribute. Used to map a ``userid`` to LDAP to an LDAP ``dn``.")
        .named("user-attr")};

constexpr Fields kAd{shared_fields({"AD server address", "Fallback AD server address", "AD server Port",
                                    "user attributes to sync with AD attributes"}),
                     field<&AdRealmConfig::base_dn>(kBaseDn).named("base-dn")};

}  // namespace

constinit const RecordOf<SyncAttributes> SyncAttributes::record{
    kAttributes, {.description = "Determine which LDAP attributes should be synced to which user attributes"}};
constinit const RecordOf<SyncDefaultsOptions> SyncDefaultsOptions::record{
    kDefaults, {.description = "Default options for LDAP synchronization runs"}};
constinit const RecordOf<LdapRealmConfig> LdapRealmConfig::record{kLdap,
                                                                  {.description = "LDAP configuration properties."}};
constinit const RecordOf<AdRealmConfig> AdRealmConfig::record{kAd,
                                                              {.description = "AD realm configuration properties."}};

}  // namespace zek

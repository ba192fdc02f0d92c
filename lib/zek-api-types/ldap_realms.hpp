// Realms whose users and passwords are on an LDAP server. The password that the console itself logs in with there is
// kept apart from them: see server/auth/ldap.hpp.
#pragma once
#include "schema/secret.hpp"
#include "schema/text_members.hpp"
#include "zek-api-types/realms.hpp"

namespace zek {

enum class LdapConnectionType { ldap, starttls, ldaps };
// The unnamed parameter only selects the overload for this enum. The entries name no enumerator,
// so their order has to follow the enum: starttls is the second enumerator and is therefore
// written ldap+starttls.
constexpr auto words(LdapConnectionType) {
  return schema::enumeration({{"ldap", "Plaintext LDAP connection"},
                              {"ldap+starttls", "Secure STARTTLS connection"},
                              {"ldaps", "Secure LDAPS connection"}});
}

enum class RemoveVanished { acl, entry, properties };
// As with the connection types, an entry belongs to the enumerator at the same position, so a new
// value goes to the same place in both lists.
constexpr auto words(RemoveVanished) {
  return schema::enumeration({{"acl", "Delete ACLs for vanished users"},
                              {"entry", "Remove vanished users"},
                              {"properties", "Remove vanished properties from users (e.g. email)"}});
}
using RemoveVanishedList = schema::ListText<RemoveVanished>;

// These three constants go from the inside out: one word, the array of such words, and the string
// that carries the array as text. Each takes the address of the one before it, so they have to
// keep this order and static storage.
inline constexpr schema::Schema kVanished{
    schema::StringSchema{.description = "remove-vanished options",
                         .format = std::span<const schema::EnumValueEntry>(schema::words_of<RemoveVanished>.entries)}};
inline constexpr schema::Schema kVanishedList{
    schema::ArraySchema{"Array of remove-vanished options", &kVanished, 1, {}}};
// The allowed words come from words(RemoveVanished) through kVanishedList, but this description
// repeats them by hand. A new word has to be added to the text as well.
inline constexpr schema::StringSchema kRemoveVanished{
    .description =
        "A semicolon-separated list of things to remove when they or the user vanishes during user synchronization. "
        "The following values are possible: ``entry`` removes the user when not returned from the sync; ``properties`` "
        "removes any  properties on existing user that do not appear in the source. ``acl`` removes ACLs when the user "
        "is not returned from the sync.",
    .format = schema::PropertyStringFormat{&kVanishedList}};

// Which attribute on the server becomes which property of a user.
struct SyncAttributes {
  // An empty optional means that no attribute was named for that property. Given email=mail, email
  // holds mail and the other two stay empty.
  std::optional<std::string> email, firstname, lastname;

  static const schema::RecordOf<SyncAttributes> record;
};

struct SyncDefaultsOptions {
  // Empty is not the same as false: it says that nothing was chosen.
  std::optional<bool> enable_new;
  std::optional<RemoveVanishedList> remove_vanished;

  static const schema::RecordOf<SyncDefaultsOptions> record;
};

inline constexpr schema::Schema kUserClass{schema::StringSchema{.description = "user class"}};
// The schema of the text in user_classes, which refers to it by address. Its items are free text,
// since kUserClass sets no pattern.
inline constexpr schema::Schema kUserClasses{schema::ArraySchema{"Array of user classes", &kUserClass, 1, {}}};

// What both kinds have in common. Property strings stay as they were given.
struct AnyLdapRealm {
  // A reference to the schema that the realm field uses too, so the id and the stored name can't
  // come to follow different rules.
  static constexpr auto& kId = kRealmName;

  // These two have no unset state, while every other member of this struct is optional and starts
  // out empty.
  std::string realm, server1;
  std::optional<std::string> server2;
  // Sixteen bits hold exactly the range 0 to 65535 that shared_fields() allows, so the two limits
  // have to change together.
  std::optional<std::uint16_t> port;
  std::optional<std::string> comment;
  std::optional<bool> is_default;
  std::optional<LdapConnectionType> mode;
  std::optional<bool> verify;
  // The two sync strings are described by the records of SyncDefaultsOptions and SyncAttributes,
  // and user_classes by kUserClasses. Code that needs the single values has to parse the text
  // first.
  std::optional<std::string> capath, bind_dn, filter, sync_defaults_options, sync_attributes, user_classes;
  std::optional<schema::Secret> password;  // of the bind DN: only on its way to the file of bind passwords

  // The wording in which the kinds of realm differ. Callers fill it by position and all members
  // have the same type, so two swapped texts would still compile. The views point to string
  // literals, which outlive the temporary Texts object.
  struct Texts {
    std::string_view server, fallback, port, password, deleted_password, deleted_attributes;
  };

  // Builds the part of the field table that both kinds put in front of their own fields. The
  // member pointers belong to this base, so one table serves both derived structs.
  static constexpr auto shared_fields(const Texts& texts) {
    using namespace schema;
    using T = AnyLdapRealm;
    // The schemas of the sync strings are reached through the address of a record that this header
    // only declares. That still works in a constant expression, because the address is taken and
    // no value is read. The defaults given for mode, verify and others are part of the schema; the
    // members themselves have no initializer and start empty.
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
        field<&T::mode>("LDAP connection type",
                        StringSchema{.default_value = "ldap",
                                     .format = std::span<const EnumValueEntry>(words_of<LdapConnectionType>.entries)})
            .when_deleted("Mode (ldap, ldap+starttls or ldaps),"),
        field<&T::verify>("Verify server certificate", BooleanSchema{.default_value = false})
            .when_deleted("Verify server certificate"),
        field<&T::capath>("CA certificate to use for the server. The path can point to\n"
                          "either a file, or a directory. If it points to a file,\n"
                          "the PEM-formatted X.509 certificate stored at the path\n"
                          "will be added as a trusted certificate.\n"
                          "If the path points to a directory,\n"
                          "the directory replaces the system's default certificate\n"
                          "store at `/etc/ssl/certs` - Every file in the directory\n"
                          "will be loaded as a trusted certificate.")
            .undeletable(),
        field<&T::bind_dn>("LDAP Domain").when_deleted("Bind Domain"),
        field<&T::filter>("Custom LDAP search filter for user sync").when_deleted("User filter"),
        field<&T::sync_defaults_options>(
            "sync defaults options", StringSchema{.format = PropertyStringFormat{&SyncDefaultsOptions::record.schema}})
            .when_deleted("Default options for user sync"),
        field<&T::sync_attributes>(
            "Comma-separated list of key=value pairs for specifying which LDAP attributes map to which user "
            "field. For example, to map the LDAP attribute ``mail`` to the field ``email``, write ``email=mail``.",
            StringSchema{.format = PropertyStringFormat{&SyncAttributes::record.schema}})
            .when_deleted(texts.deleted_attributes),
        field<&T::user_classes>(
            "Comma-separated list of allowed objectClass values for user synchronization. For instance, if "
            "``user-classes`` is set to ``person,user``, then user synchronization will consider all LDAP entities "
            "where ``objectClass: person`` `or` ``objectClass: user``.",
            StringSchema{.default_value = "inetorgperson,posixaccount,person,user",
                         .format = PropertyStringFormat{&kUserClasses}})
            .when_deleted("User classes"),
        field<&T::password>(texts.password).when_deleted(texts.deleted_password)};
  }
};

struct LdapRealmConfig : AnyLdapRealm {
  // Plain strings, so this kind has no way to express a missing base_dn, in contrast to
  // AdRealmConfig.
  std::string base_dn, user_attr;

  static constexpr schema::RecordOptions options{.description = "LDAP configuration properties."};
  // A function and not a static member, because the class is complete inside a function body and
  // its members can be named there.
  static constexpr auto fields() {
    using namespace schema;
    // The texts go to Texts in order: the third, "Port", describes the port field, and the fifth
    // is the one for a deleted password.
    return Fields{
        shared_fields({"LDAP server address", "Fallback LDAP server address", "Port", "LDAP bind password",
                       "LDAP bind password", "user attributes to sync with LDAP attributes"}),
        field<&LdapRealmConfig::base_dn>("LDAP Domain"),
        field<&LdapRealmConfig::user_attr>("Username attribute. Used to map a ``userid`` to LDAP to an LDAP ``dn``.")};
  }
};

struct AdRealmConfig : AnyLdapRealm {
  std::optional<std::string> base_dn;  // where it is missing, the server is asked for it

  static constexpr schema::RecordOptions options{.description = "AD realm configuration properties."};
  static constexpr auto fields() {
    using namespace schema;
    // base_dn is optional here and yet marked undeletable, so it carries no text for its deletion,
    // like capath in the shared part.
    return Fields{
        shared_fields({"AD server address", "Fallback AD server address", "AD server Port", "AD bind password",
                       "LDAP bind passwort", "user attributes to sync with AD attributes"}),
        field<&AdRealmConfig::base_dn>("LDAP Domain").undeletable()};
  }
};

}  // namespace zek

// Realms whose users and passwords are in a directory. The password that the console itself logs in with there is kept
// apart from them: see server/auth/bind_passwords.hpp.
#pragma once
#include "schema/text_members.hpp"
#include "zek-api-types/realms.hpp"

namespace zek {

enum class LdapConnectionType { ldap, starttls, ldaps };
constexpr auto words(LdapConnectionType) {
  return schema::enumeration({{"ldap", "Plaintext LDAP connection"},
                              {"ldap+starttls", "Secure STARTTLS connection"},
                              {"ldaps", "Secure LDAPS connection"}});
}

enum class RemoveVanished { acl, entry, properties };
constexpr auto words(RemoveVanished) {
  return schema::enumeration({{"acl", "Delete ACLs for vanished users"},
                              {"entry", "Remove vanished users"},
                              {"properties", "Remove vanished properties from users (e.g. email)"}});
}
using RemoveVanishedList = schema::ListText<RemoveVanished>;

inline constexpr schema::Schema kVanished{
    schema::StringSchema{.description = "remove-vanished options",
                         .format = std::span<const schema::EnumValueEntry>(schema::words_of<RemoveVanished>.entries)}};
inline constexpr schema::Schema kVanishedList{
    schema::ArraySchema{"Array of remove-vanished options", &kVanished, 1, {}}};
inline constexpr schema::StringSchema kRemoveVanished{
    .description =
        "A semicolon-separated list of things to remove when they or the user vanishes during user synchronization. "
        "The following values are possible: ``entry`` removes the user when not returned from the sync; ``properties`` "
        "removes any  properties on existing user that do not appear in the source. ``acl`` removes ACLs when the user "
        "is not returned from the sync.",
    .format = schema::PropertyStringFormat{&kVanishedList}};

// Which attribute of the directory becomes which property of a user.
struct SyncAttributes {
  std::optional<std::string> email, firstname, lastname;

  static const schema::RecordOf<SyncAttributes> record;
};

struct SyncDefaultsOptions {
  std::optional<bool> enable_new;
  std::optional<RemoveVanishedList> remove_vanished;

  static const schema::RecordOf<SyncDefaultsOptions> record;
};

// What both kinds have in common. Property strings stay as they were given.
struct DirectoryRealm {
  std::string realm, server1;
  std::optional<std::string> server2;
  std::optional<std::uint16_t> port;
  std::optional<std::string> comment;
  std::optional<bool> is_default;
  std::optional<LdapConnectionType> mode;
  std::optional<bool> verify;
  std::optional<std::string> capath, bind_dn, filter, sync_defaults_options, sync_attributes, user_classes;
};

struct LdapRealmConfig : DirectoryRealm {
  std::string base_dn, user_attr;

  static const schema::RecordOf<LdapRealmConfig> record;
};

struct AdRealmConfig : DirectoryRealm {
  std::optional<std::string> base_dn;  // the server knows it, too

  static const schema::RecordOf<AdRealmConfig> record;
};

}  // namespace zek

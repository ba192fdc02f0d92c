// Realms: where users and their passwords come from.
#pragma once
#include "schema/formats.hpp"
#include "schema/record.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek {

// Shared by all the realm structs here and by the LDAP kinds, so a change affects every one of
// them. A name of one character is too short, and one of 33 is too long.
inline constexpr schema::StringSchema kRealmName{
    .description = "Realm name.", .min_length = 2, .max_length = 32, .format = &schema::identifier_pattern};
inline constexpr schema::StringSchema kRealmComment{
    .description = "Comment.", .max_length = 128, .format = &schema::single_line_pattern};

// The short form of a realm, with only what is common to its kinds and nothing about servers or
// keys.
struct BasicRealmInfo {
  std::string realm;
  // Starts as pam, so code that fills this in for another kind of realm has to set it.
  RealmType type = RealmType::pam;
  std::optional<bool> is_default;
  std::optional<std::string> comment;

  static constexpr schema::RecordOptions options{.description = "Basic Information about a realm"};
  static constexpr auto fields() {
    using namespace schema;
    // is_default needs the explicit name because "default" is a C++ keyword and can't be the name
    // of a member.
    return Fields{field<&BasicRealmInfo::realm>(kRealmName), field<&BasicRealmInfo::type>("type of the realm"),
                  field<&BasicRealmInfo::is_default>("True if it is the default realm").named("default"),
                  field<&BasicRealmInfo::comment>(kRealmComment)};
  }
};

inline constexpr schema::Schema kScope{
    schema::StringSchema{.description = "OpenID Scope Name.", .format = &schema::identifier_pattern}};
// Refers to kScope by address, as the other arrays here do with their items. The items therefore
// come first and are namespace constants, not temporaries.
inline constexpr schema::Schema kScopes{schema::ArraySchema{"Array of OpenId Scopes.", &kScope, {}, {}}};
inline constexpr schema::Schema kAcr{schema::StringSchema{
    .description = "OpenID Authentication Context Class Reference.", .format = &schema::identifier_pattern}};
inline constexpr schema::Schema kAcrs{schema::ArraySchema{"Array of OpenId ACRs.", &kAcr, {}, {}}};
// An audience has a pattern for URI text and a limit of 256 characters, whereas scopes and ACRs
// have to be identifiers.
inline constexpr schema::Schema kAudience{
    schema::StringSchema{.description = "OpenID audience.", .max_length = 256, .format = &schema::uri_text_pattern}};
inline constexpr schema::Schema kAudiences{schema::ArraySchema{
    "A list of OpenID audiences that is allowed in addition to the 'client-id'.", &kAudience, {}, {}}};

// Its users log in at an identity provider. Lists stay as they were given.
struct OpenIdRealmConfig {
  // The id of a realm and its realm field share one schema, and with it the limits of 2 to 32
  // characters.
  static constexpr auto& kId = kRealmName;

  // These three can't be unset; everything after them is optional, and empty means that it was not
  // given.
  std::string realm, issuer_url, client_id;
  // scopes, acr_values and audiences each hold a whole list as one string. The array schemas above
  // say what the text may contain, and code that needs single items has to split it.
  std::optional<std::string> scopes, acr_values, audiences, prompt, client_key, comment;
  std::optional<bool> is_default, autocreate;
  std::optional<std::string> username_claim;

  static constexpr schema::RecordOptions options{.description = "OpenID configuration properties."};
  static constexpr auto fields() {
    using namespace schema;
    using T = OpenIdRealmConfig;
    // client_key is an ordinary string, so only the secret() mark in this table sets it apart,
    // while the bind password of LDAP realms has a type of its own. username_claim is marked fixed
    // like the realm name and has no text for a deletion. The default "email profile" belongs to
    // the schema: the scopes member itself starts empty.
    return Fields{
        field<&T::realm>(kRealmName).fixed(),
        field<&T::issuer_url>("OpenID Issuer Url"),
        field<&T::client_id>("OpenID Client ID"),
        field<&T::scopes>("OpenID Scope List",
                          StringSchema{.default_value = "email profile", .format = PropertyStringFormat{&kScopes}})
            .when_deleted("Delete the scopes property"),
        field<&T::acr_values>("OpenID ACR List", StringSchema{.format = PropertyStringFormat{&kAcrs}})
            .when_deleted("Delete the acr_values property"),
        field<&T::audiences>("OpenID audience list.", StringSchema{.format = PropertyStringFormat{&kAudiences}})
            .when_deleted("Delete the audiences property"),
        field<&T::prompt>("OpenID Prompt", StringSchema{.format = &identifier_pattern})
            .when_deleted("Delete the prompt property"),
        field<&T::client_key>("OpenID Client Key").secret().when_deleted("Delete the client key."),
        field<&T::comment>(kRealmComment),
        field<&T::is_default>("True if you want this to be the default realm selected on login.").named("default"),
        field<&T::autocreate>("Automatically create users if they do not exist.", BooleanSchema{.default_value = false})
            .when_deleted("Delete the autocreate property"),
        field<&T::username_claim>(
            "Use the value of this attribute/claim as unique user name. It is up to the identity provider to guarantee "
            "the uniqueness. The OpenID specification only guarantees that Subject ('sub') is unique. Also make sure "
            "that the user is not allowed to change that attribute by himself!",
            StringSchema{.min_length = 1, .max_length = 64, .format = &identifier_pattern})
            .fixed()};
  }
};

}  // namespace zek

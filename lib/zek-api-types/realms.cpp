/*
 * Describes the properties of an OpenID realm as a table of fields, each with its text, its limits
 * and, where it has one, the text for its deletion. Lists are described in layers: a schema for
 * one item, an array of such items, and a string schema that holds the array as text. The layers
 * refer to each other by address, so the inner ones come first.
 */
#include "zek-api-types/realms.hpp"

using namespace schema;

namespace zek {
namespace {

constexpr StringSchema kIdentifier{.format = &identifier_pattern};

// One string schema for each list, made on first use. The parameter is a reference, so the list
// needs static storage. It serves the lists without a default value; scopes have one and use
// kScopeList.
template <const Schema& List>
constexpr StringSchema kListText{.format = PropertyStringFormat{&List}};

constexpr Schema kScope{StringSchema{.description = "OpenID Scope Name.", .format = &identifier_pattern}};
constexpr Schema kScopes{ArraySchema{"Array of OpenId Scopes.", &kScope, {}, {}}};
// The default names two scopes, email and profile, separated by a space.
constexpr StringSchema kScopeList{.default_value = "email profile", .format = PropertyStringFormat{&kScopes}};

constexpr Schema kAcr{
    StringSchema{.description = "OpenID Authentication Context Class Reference.", .format = &identifier_pattern}};
constexpr Schema kAcrs{ArraySchema{"Array of OpenId ACRs.", &kAcr, {}, {}}};

constexpr Schema kAudience{
    StringSchema{.description = "OpenID audience.", .max_length = 256, .format = &uri_text_pattern}};
constexpr Schema kAudiences{
    ArraySchema{"A list of OpenID audiences that is allowed in addition to the 'client-id'.", &kAudience, {}, {}}};

// At least one character, so an empty claim doesn't fit; leaving the property out is how to say
// that there is none.
constexpr StringSchema kClaim{.min_length = 1, .max_length = 64, .format = &identifier_pattern};

using T = OpenIdRealmConfig;
// The names with a hyphen are given by hand, since a C++ member can't contain one. The same goes
// for "default", which is a keyword.
constexpr Fields kFields{
    field<&T::realm>(kRealmName).fixed(),
    field<&T::issuer_url>("OpenID Issuer Url").named("issuer-url"),
    field<&T::client_id>("OpenID Client ID").named("client-id"),
    field<&T::scopes>("OpenID Scope List", kScopeList).when_deleted("Delete the scopes property"),
    field<&T::acr_values>("OpenID ACR List", kListText<kAcrs>)
        .named("acr-values")
        .when_deleted("Delete the acr_values property"),
    field<&T::audiences>("OpenID audience list.", kListText<kAudiences>).when_deleted("Delete the audiences property"),
    field<&T::prompt>("OpenID Prompt", kIdentifier).when_deleted("Delete the prompt property"),
    field<&T::client_key>("OpenID Client Key").named("client-key").when_deleted("Delete the client key."),
    field<&T::comment>(kRealmComment),
    field<&T::is_default>("True if you want this to be the default realm selected on login.").named("default"),
    field<&T::autocreate>("Automatically create users if they do not exist.", BooleanSchema{.default_value = false})
        .when_deleted("Delete the autocreate property"),
    field<&T::username_claim>(
        "Use the value of this attribute/claim as unique user name. It is up to the identity provider to guarantee "
        "the uniqueness. The OpenID specification only guarantees that Subject ('sub') is unique. Also make sure that "
        "the user is not allowed to change that attribute by himself!",
        kClaim)
        .named("username-claim")
        .fixed()};

}  // namespace

constinit const RecordOf<OpenIdRealmConfig> OpenIdRealmConfig::record{
    kFields, {.description = "OpenID configuration properties."}};

}  // namespace zek

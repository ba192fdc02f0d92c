#include "zek-api-types/realms.hpp"

using namespace schema;

namespace zek {
namespace {

constexpr StringSchema kIdentifier{.format = &identifier_pattern};

template <const Schema& List>
constexpr StringSchema kListText{.format = PropertyStringFormat{&List}};

constexpr Schema kScope{StringSchema{.description = "OpenID Scope Name.", .format = &identifier_pattern}};
constexpr Schema kScopes{ArraySchema{"Array of OpenId Scopes.", &kScope, {}, {}}};
constexpr StringSchema kScopeList{.default_value = "email profile", .format = PropertyStringFormat{&kScopes}};

constexpr Schema kAcr{
    StringSchema{.description = "OpenID Authentication Context Class Reference.", .format = &identifier_pattern}};
constexpr Schema kAcrs{ArraySchema{"Array of OpenId ACRs.", &kAcr, {}, {}}};

constexpr Schema kAudience{
    StringSchema{.description = "OpenID audience.", .max_length = 256, .format = &uri_text_pattern}};
constexpr Schema kAudiences{
    ArraySchema{"A list of OpenID audiences that is allowed in addition to the 'client-id'.", &kAudience, {}, {}}};

constexpr StringSchema kClaim{.min_length = 1, .max_length = 64, .format = &identifier_pattern};

using T = OpenIdRealmConfig;
constexpr Fields kFields{
    field<&T::realm>("realm", "", kRealmName).fixed(),
    field<&T::issuer_url>("issuer-url", "OpenID Issuer Url"),
    field<&T::client_id>("client-id", "OpenID Client ID"),
    field<&T::scopes>("scopes", "OpenID Scope List", kScopeList).when_deleted("Delete the scopes property"),
    field<&T::acr_values>("acr-values", "OpenID ACR List", kListText<kAcrs>)
        .when_deleted("Delete the acr_values property"),
    field<&T::audiences>("audiences", "OpenID audience list.", kListText<kAudiences>)
        .when_deleted("Delete the audiences property"),
    field<&T::prompt>("prompt", "OpenID Prompt", kIdentifier).when_deleted("Delete the prompt property"),
    field<&T::client_key>("client-key", "OpenID Client Key").when_deleted("Delete the client key."),
    field<&T::comment>("comment", "", kRealmComment),
    field<&T::is_default>("default", "True if you want this to be the default realm selected on login."),
    field<&T::autocreate>("autocreate", "Automatically create users if they do not exist.",
                          BooleanSchema{.default_value = false})
        .when_deleted("Delete the autocreate property"),
    field<&T::username_claim>(
        "username-claim",
        "Use the value of this attribute/claim as unique user name. It is up to the identity provider to guarantee "
        "the uniqueness. The OpenID specification only guarantees that Subject ('sub') is unique. Also make sure that "
        "the user is not allowed to change that attribute by himself!",
        kClaim)
        .fixed()};

}  // namespace

constinit const RecordOf<OpenIdRealmConfig> OpenIdRealmConfig::record{"OpenIdRealmConfig",
                                                                      "OpenID configuration properties.", kFields};

}  // namespace zek

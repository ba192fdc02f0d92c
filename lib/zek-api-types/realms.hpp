// Realms: where users and their passwords come from.
#pragma once
#include "schema/formats.hpp"
#include "schema/record.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek {

inline constexpr schema::StringSchema kRealmName{
    .description = "Realm name.", .min_length = 2, .max_length = 32, .format = &schema::identifier_pattern};
inline constexpr schema::StringSchema kRealmComment{
    .description = "Comment.", .max_length = 128, .format = &schema::single_line_pattern};

struct BasicRealmInfo {
  std::string realm;
  RealmType type = RealmType::pam;
  std::optional<bool> is_default;
  std::optional<std::string> comment;

  static constexpr schema::RecordOptions options{.description = "Basic Information about a realm"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&BasicRealmInfo::realm>(kRealmName), field<&BasicRealmInfo::type>("type of the realm"),
                  field<&BasicRealmInfo::is_default>("True if it is the default realm").named("default"),
                  field<&BasicRealmInfo::comment>(kRealmComment)};
  }
};

// Its users log in at an identity provider. Lists stay as they were given.
struct OpenIdRealmConfig {
  std::string realm, issuer_url, client_id;
  std::optional<std::string> scopes, acr_values, audiences, prompt, client_key, comment;
  std::optional<bool> is_default, autocreate;
  std::optional<std::string> username_claim;

  static const schema::RecordOf<OpenIdRealmConfig> record;
};

}  // namespace zek

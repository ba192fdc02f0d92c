// What administrators have set: for which names the console's certificate is ordered, and how each name is proved.
#pragma once
#include "acme/accounts.hpp"
#include "config/config_file.hpp"
#include "schema/formats.hpp"
#include "schema/text_members.hpp"

namespace acme {

struct AcmeConfig {
  std::string account;

  static constexpr schema::RecordOptions options{
      .description = "The ACME configuration.\n\nCurrently only contains the name of the account use."};
  static constexpr auto fields() {
    return schema::Fields{schema::field<&AcmeConfig::account>("Account to use to acquire ACME certificates.")};
  }
};

struct AcmeDomain {
  std::string domain;
  std::optional<std::string> alias, plugin;

  static constexpr schema::RecordOptions options{
      .description = "A domain entry for an ACME certificate.", .refuse_others = true, .default_key = "domain"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&AcmeDomain::domain>("The domain to certify for.", StringSchema{.format = &domain_pattern}),
        field<&AcmeDomain::alias>(
            "The domain to use for challenges instead of the default acme challenge domain.\n\nThis is useful if you "
            "use CNAME entries to redirect `_acme-challenge.*` domains to a\ndifferent DNS server.",
            StringSchema{.format = &alias_domain_pattern}),
        field<&AcmeDomain::plugin>(
            "The plugin to use to validate this domain.\n\nEmpty means standalone HTTP validation is used.",
            StringSchema{.format = &identifier_pattern})};
  }
};

struct AcmeCertificateConfig {
  using Domain = std::optional<schema::PropertyString<AcmeDomain>>;
  std::optional<schema::PropertyString<AcmeConfig>> acme;
  Domain acmedomain0, acmedomain1, acmedomain2, acmedomain3, acmedomain4;

  std::vector<AcmeDomain> domains() const;  // those that are set, in this order

  static constexpr schema::RecordOptions options{.description = "Certificate configuration."};
  static constexpr auto fields() {
    using namespace schema;
    using T = AcmeCertificateConfig;
    constexpr std::string_view domain = "ACME domain configuration string";
    return Fields{field<&T::acme>("The acme account to use."),
                  field<&T::acmedomain0>(domain),
                  field<&T::acmedomain1>(domain),
                  field<&T::acmedomain2>(domain),
                  field<&T::acmedomain3>(domain),
                  field<&T::acmedomain4>(domain)};
  }
};

// Refuses the same domain in two entries.
extern const config::ConfigFile<AcmeCertificateConfig> certificate_config;

inline constexpr schema::StringSchema kPluginId{.description = "ACME Challenge Plugin ID.",
                                                .min_length = 1,
                                                .max_length = 32,
                                                .format = &schema::identifier_pattern};

// Answers challenges over HTTP itself. There always is one, stored or not.
struct StandalonePlugin {
  std::string id;

  static constexpr schema::RecordOptions options{.description = "Standalone ACME Plugin for the http-1 challenge."};
  static constexpr auto fields() { return schema::Fields{schema::field<&StandalonePlugin::id>(kPluginId)}; }
};

inline constexpr std::string_view kDelayDescription =
    "Extra delay in seconds to wait before requesting validation.\n\nAllows to cope with long TTL of DNS records.";

// What the helper for challenges over DNS can do, and the settings that each of its ways takes.
inline constexpr const char* kChallengeSchemaFile = "/usr/share/quorvex-acme/dns-challenge-schema.json";

struct DnsPluginCore {
  std::string id;
  std::string api;  // which of the helper's ways to do so
  std::optional<std::uint32_t> validation_delay;
  std::optional<bool> disable;

  static constexpr std::uint32_t kDelay = 30;  // seconds, where none is set

  static constexpr schema::RecordOptions options{.description = "DNS ACME Challenge Plugin core data."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&DnsPluginCore::id>(kPluginId).fixed(), field<&DnsPluginCore::api>("DNS API Plugin Id."),
                  field<&DnsPluginCore::disable>("Flag to disable the config.", BooleanSchema{.default_value = false})
                      .when_deleted("Delete the disable property"),
                  field<&DnsPluginCore::validation_delay>(
                      kDelayDescription, IntegerSchema{.default_value = kDelay, .minimum = 0, .maximum = 172800})
                      .when_deleted("Delete the validation-delay property")};
  }
};

// Has a helper set records in the domain name system.
struct DnsPlugin : DnsPluginCore {
  std::string data;  // settings for the helper: UTF-8 as base64url

  std::string decoded_data() const;

  static constexpr schema::RecordOptions options{.description = "DNS ACME Challenge Plugin."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{DnsPluginCore::fields(),
                  field<&DnsPlugin::data>("DNS plugin data (base64url encoded without padding).")};
  }
};

using Plugin = std::variant<StandalonePlugin, DnsPlugin>;
using Plugins = section_config::SectionConfigData<Plugin>;
extern const config::ConfigFile<Plugins> plugins_file;

}  // namespace acme

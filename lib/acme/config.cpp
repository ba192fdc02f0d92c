#include "acme/config.hpp"

#include <set>

#include "text/base64.hpp"
#include "text/utf8.hpp"

namespace acme {
namespace {

constexpr config::Codec<AcmeCertificateConfig> kStored = config::key_values<AcmeCertificateConfig>;

std::string write_certificate_config(std::string_view path, const AcmeCertificateConfig& config) {
  std::set<std::string> seen;
  for (const AcmeDomain& entry : config.domains())
    if (!seen.insert(text::to_lower(entry.domain)).second)
      throw Error("duplicate domain '{}' in ACME config", entry.domain);
  return kStored.write(path, config);
}

constexpr auto kPlugins = section_config::section_config<Plugin>({{"standalone", "id"}, {"dns", "id"}});

Plugins parse_plugins(std::string_view path, std::string_view text) {
  Plugins plugins = config::sections<kPlugins>.parse(path, text);
  if (!plugins.find("standalone")) plugins.insert("standalone", StandalonePlugin{"standalone"});
  return plugins;
}

}  // namespace

std::vector<AcmeDomain> AcmeCertificateConfig::domains() const {
  std::vector<AcmeDomain> all;
  for (const Domain& entry : {acmedomain0, acmedomain1, acmedomain2, acmedomain3, acmedomain4})
    if (entry) all.push_back(*entry);
  return all;
}

std::string DnsPlugin::decoded_data() const {
  auto text = text::from_base64_url(data);
  if (!text || !text::is_utf8(*text)) throw Error("data of ACME plugin '{}' is not valid base64url of a text", id);
  return std::move(*text);
}

constinit const config::ConfigFile<AcmeCertificateConfig> certificate_config{
    .path = "/etc/quorvex-fleet-console/acme/certificate.cfg",
    .lock_path = "/etc/quorvex-fleet-console/acme/.certificate.lck",
    .codec = {kStored.parse, write_certificate_config}};

constinit const config::ConfigFile<Plugins> plugins_file{.path = "/etc/quorvex-fleet-console/acme/plugins.cfg",
                                                         .lock_path = "/etc/quorvex-fleet-console/acme/plugins.lck",
                                                         .codec = {parse_plugins, config::sections<kPlugins>.write},
                                                         .preset = sys::get_priv_create_options};

}  // namespace acme

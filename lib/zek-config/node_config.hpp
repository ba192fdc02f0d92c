// The few settings of the host that the console itself runs on.
#pragma once
#include "config/config_file.hpp"
#include "http/proxy.hpp"
#include "schema/record.hpp"
#include "zek-api-types/schemas.hpp"

namespace zek_config {

struct NodeConfig {
  std::optional<std::string> proxy_url, email_from, ciphers_tls_1_3, ciphers_tls_1_2, default_lang;

  std::optional<http::ProxySettings> http_proxy() const;  // none where the text is no proxy
};

// Writing refuses ciphers that the TLS library does not know: the server could not start with them.
extern const config::ConfigFile<NodeConfig> node_config;

extern const schema::EnumValueEntry languages[26];

}  // namespace zek_config

template <>
struct schema::describe<zek_config::NodeConfig> {
  using NodeConfig = zek_config::NodeConfig;
  static constexpr StringSchema kProxy{.min_length = 1,
                                       .max_length = 128,
                                       .format = &http::check_http_proxy_value,
                                       .type_text = "[http://]<host>[:port]"};
  static constexpr StringSchema kEmail{.min_length = 2, .max_length = 64, .format = &single_line_pattern};
  static constexpr StringSchema kCiphers{.format = &zek::cipher_list_pattern};
  static constexpr StringSchema kLanguage{.format = std::span<const EnumValueEntry>(zek_config::languages)};

  static constexpr Fields fields{
      field<&NodeConfig::proxy_url>("http-proxy", "HTTP proxy configuration [http://]<host>[:port]", kProxy),
      field<&NodeConfig::email_from>("email-from", "E-Mail Address.", kEmail),
      field<&NodeConfig::ciphers_tls_1_3>("ciphers-tls-1.3",
                                          "OpenSSL ciphersuites list used by the api server for TLS 1.3", kCiphers),
      field<&NodeConfig::ciphers_tls_1_2>("ciphers-tls-1.2",
                                          "OpenSSL cipher list used by the api server for TLS <= 1.2", kCiphers),
      field<&NodeConfig::default_lang>("default-lang",
                                       "All available languages in Quorvex. Taken from quorvex-i18n repository.\n"
                                       "pt_BR, zh_CN, and zh_TW use the same case in the translation files.",
                                       kLanguage)};
  static constexpr Record record{"NodeConfig", "Node specific configuration.", fields};
};

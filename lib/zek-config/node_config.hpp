// The few settings of the host that the console itself runs on.
#pragma once
#include "config/config_file.hpp"
#include "http/proxy.hpp"
#include "schema/record.hpp"
#include "zek-api-types/schemas.hpp"

namespace zek_config {

extern const schema::EnumValueEntry languages[26];

struct NodeConfig {
  std::optional<std::string> proxy_url, email_from, ciphers_tls_1_3, ciphers_tls_1_2, default_lang;

  std::optional<http::ProxySettings> http_proxy() const;  // none where the text is no proxy

  static constexpr schema::StringSchema kProxy{.min_length = 1,
                                               .max_length = 128,
                                               .format = &http::check_http_proxy_value,
                                               .type_text = "[http://]<host>[:port]"};
  static constexpr schema::StringSchema kEmail{
      .min_length = 2, .max_length = 64, .format = &schema::single_line_pattern};
  static constexpr schema::StringSchema kCiphers{.format = &zek::cipher_list_pattern};
  static constexpr schema::StringSchema kLanguage{.format = std::span<const schema::EnumValueEntry>(languages)};

  static constexpr schema::RecordOptions options{.description = "Node specific configuration."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&NodeConfig::proxy_url>("HTTP proxy configuration [http://]<host>[:port]", kProxy)
            .named("http-proxy")
            .secret(),
        field<&NodeConfig::email_from>("E-Mail Address.", kEmail),
        field<&NodeConfig::ciphers_tls_1_3>("OpenSSL ciphersuites list used by the api server for TLS 1.3", kCiphers)
            .named("ciphers-tls-1.3"),
        field<&NodeConfig::ciphers_tls_1_2>("OpenSSL cipher list used by the api server for TLS <= 1.2", kCiphers)
            .named("ciphers-tls-1.2"),
        field<&NodeConfig::default_lang>("All available languages in Quorvex. Taken from quorvex-i18n repository.\n"
                                         "pt_BR, zh_CN, and zh_TW use the same case in the translation files.",
                                         kLanguage)};
  }
};

// Writing refuses ciphers that the TLS library does not know: the server could not start with them.
extern const config::ConfigFile<NodeConfig> node_config;

// For what is asked at every connection: read again only when the file has changed.
std::shared_ptr<const NodeConfig> cached_node_config();

}  // namespace zek_config

/*
 * Binds the node settings to their file, with a check of the ciphers before each write, and offers
 * them to readers through a cache. Parsing is the plain key-value one, so ciphers are tried out
 * only when settings are written.
 */
#include "zek-config/node_config.hpp"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "config/cached_file.hpp"
#include "keys/openssl.hpp"

namespace zek_config {
namespace {

void check_ciphers(const NodeConfig& config) {
  // Errors left by earlier calls in this thread would otherwise turn up in the message thrown
  // below.
  ERR_clear_error();
  // Applies the lists to a throwaway context, so no context in use is touched. A list that isn't
  // set is skipped.
  std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> trial(SSL_CTX_new(TLS_method()), SSL_CTX_free);
  if (!trial || (config.ciphers_tls_1_3 && !SSL_CTX_set_ciphersuites(trial.get(), config.ciphers_tls_1_3->c_str())) ||
      (config.ciphers_tls_1_2 && !SSL_CTX_set_cipher_list(trial.get(), config.ciphers_tls_1_2->c_str()))) {
    throw Error(keys::take_openssl_error());
  }
}

std::string write_node_config(std::string_view path, const NodeConfig& config) {
  // Comes first, so that a refused list throws before there is any text to store.
  check_ciphers(config);
  return simple_config::keep_comments(config::read_text(node_config.path),
                                      config::key_values<NodeConfig>.write(path, config));
}

}  // namespace

// The header repeats the size: another entry needs the number raised in both places, or this won't
// compile.
constexpr schema::EnumValueEntry languages[26] = {
    {"ar", "Arabic"},
    {"ca", "Catalan"},
    {"da", "Danish"},
    {"de", "German"},
    {"en", "English"},
    {"es", "Spanish"},
    {"eu", "Euskera"},
    {"fa", "Persian (Farsi)"},
    {"fr", "French"},
    {"gl", "Galician"},
    {"he", "Hebrew"},
    {"hu", "Hungarian"},
    {"it", "Italian"},
    {"ja", "Japanese"},
    {"kr", "Korean"},
    {"nb", "Norwegian (Bokmal)"},
    {"nl", "Dutch"},
    {"nn", "Norwegian (Nynorsk)"},
    {"pl", "Polish"},
    {"pt_BR", "Portuguese (Brazil)"},
    {"ru", "Russian"},
    {"sl", "Slovenian"},
    {"sv", "Swedish"},
    {"tr", "Turkish"},
    {"zh_CN", "Chinese (simplified)"},
    {"zh_TW", "Chinese (traditional)"},
};

constinit const config::ConfigFile<NodeConfig> node_config{"/etc/quorvex-fleet-console/node.cfg",
                                                           "/etc/quorvex-fleet-console/.node.lck",
                                                           {config::key_values<NodeConfig>.parse, write_node_config}};

std::shared_ptr<const NodeConfig> cached_node_config() {
  static config::CachedFile<NodeConfig> cache;
  return cache.get(node_config.path, [] { return node_config.read().value; });
}

// No proxy set and a text that can't be parsed look the same to the caller.
std::optional<http::ProxySettings> NodeConfig::http_proxy() const {
  try {
    return proxy_url ? std::optional(http::parse_proxy_url(*proxy_url)) : std::nullopt;
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace zek_config

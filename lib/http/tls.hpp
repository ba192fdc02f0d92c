// The server's side of TLS: key, certificate and protocol settings, exchangeable while it serves.
#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

struct ssl_ctx_st;
struct ssl_st;

namespace http {

// Lists as OpenSSL reads them; an absent one stands for the default. Where it refuses one or finds the certificate too
// weak for it, or where no browser knows any of them, the defaults serve.
struct TlsCiphers {
  std::optional<std::string> tls_1_3, tls_1_2;  // the second one also for what is older
  bool operator==(const TlsCiphers&) const = default;
};

class TlsAcceptorSlot {
 public:
  // The files are PEM; the certificate is followed by its intermediates. While a pair is being replaced, the new
  // certificate may still be at `next`: it counts if only that one belongs to the key. The ciphers are asked for at
  // every connection.
  TlsAcceptorSlot(
      std::filesystem::path key, std::filesystem::path certificate, std::filesystem::path next = {},
      std::function<TlsCiphers()> ciphers = [] { return TlsCiphers(); });

  // Reads both files again. New connections get the new certificate, and those that are open keep theirs. On an error
  // everything stays as it was.
  void reload();

  std::shared_ptr<ssl_ctx_st> context();  // for the next connection

  // Throws unless a browser could connect if these ciphers were configured.
  void try_browser(const TlsCiphers& ciphers) const;

 private:
  std::shared_ptr<ssl_ctx_st> create(const TlsCiphers& ciphers) const;
  std::shared_ptr<ssl_ctx_st> create_reachable(const TlsCiphers& ciphers) const;

  const std::filesystem::path key_, certificate_, next_;
  const std::function<TlsCiphers()> wanted_ciphers_;
  std::mutex mutex_;
  TlsCiphers ciphers_;  // those of the context
  std::shared_ptr<ssl_ctx_st> context_;
};

}  // namespace http

// The server's side of TLS: key, certificate and protocol settings, exchangeable while it serves.
#pragma once
#include <filesystem>
#include <memory>
#include <mutex>

struct ssl_ctx_st;
struct ssl_st;

namespace http {

class TlsAcceptorSlot {
 public:
  // The files are PEM; the certificate is followed by its intermediates. While a pair is being replaced, the new
  // certificate may still be at `next`: it counts if only that one belongs to the key.
  TlsAcceptorSlot(std::filesystem::path key, std::filesystem::path certificate, std::filesystem::path next = {});

  // Reads both files again. New connections get the new certificate, and those that are open keep theirs. On an error
  // everything stays as it was.
  void reload();

  std::shared_ptr<ssl_ctx_st> context() const;

 private:
  std::filesystem::path key_, certificate_, next_;
  mutable std::mutex mutex_;
  std::shared_ptr<ssl_ctx_st> context_;
};

}  // namespace http

/*
 * Keeps the API daemon's key and certificate a fitting pair, even if a replacement is interrupted.
 * New files are written under prepared names, tried out and then renamed into place, the key
 * first; a prepared certificate that fits the current key lets finish_or_undo() complete the
 * change later. Replacing and finishing hold the same lock. Installing and removing both end in
 * write_api_certificate_files() and then ask the running daemon to load the files again.
 */
#include "server/host/api_certificate.hpp"

#include "logging/log.hpp"
#include "server/host/daemons.hpp"
#include "server/host/resolv_conf.hpp"
#include "sys/file.hpp"
#include "sys/host.hpp"
#include "sys/lock.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "zek-config/node_config.hpp"

namespace server {
namespace {

namespace fs = std::filesystem;

// Where a replacement was interrupted, the certificate that fits the key may still be here.
constexpr const char* kPreparedKeyFile = "/etc/quorvex-fleet-console/auth/api.key.new";
// rename() works only within one file system, so both prepared files must be on that of the final
// ones.
constexpr const char* kPreparedCertificateFile = "/etc/quorvex-fleet-console/auth/api.pem.new";

// An unreadable node configuration costs the configured ciphers, not the service: empty values
// stand for the defaults.
http::TlsCiphers configured_ciphers() {
  try {
    const auto config = zek_config::cached_node_config();
    return {config->ciphers_tls_1_3, config->ciphers_tls_1_2};
  } catch (const Error& error) {
    logging::error("the default ciphers are used: {}", error.message());
    return {};
  }
}

// The TLS library refuses keys and signatures that are too weak, and the daemon would not start with them again.
void try_prepared(const std::string& certificate) {
  try {
    // Loads the prepared files into a slot that is thrown away at once, while the old pair is
    // still in place.
    http::TlsAcceptorSlot(kPreparedKeyFile, kPreparedCertificateFile).try_browser({});
    keys::certificate_info_from_pem(kCertificateFile, certificate);
  } catch (const Error& error) {
    throw Error("the API daemon can't serve with this certificate - {}", chain(error));
  }
}

sys::FileLockGuard lock_certificate() {
  return sys::open_file_locked("/etc/quorvex-fleet-console/auth/api.lck", std::chrono::seconds(10),
                               sys::LockKind::kExclusive, sys::get_priv_create_options());
}

void prepare(const char* path, const std::string& content, std::string_view what) {
  try {
    sys::replace_file_atomically(path, content, sys::get_priv_api_readable_create_options(), true);
  } catch (const Error& error) {
    throw Error("error writing certificate {} - {}", what, error.message());
  }
}

void put_in_place(const char* prepared, const char* path) {
  if (rename(prepared, path) != 0) throw Error("unable to replace {} - {}", path, text::system_error(errno));
}

void drop_prepared() {
  std::error_code ignored;
  fs::remove(kPreparedKeyFile, ignored);
  fs::remove(kPreparedCertificateFile, ignored);
}

// An error while looking counts as absent.
bool exists(const char* path) {
  std::error_code ignored;
  return fs::exists(path, ignored);
}

// With the lock held. Where the key was still put in place, the certificate follows it; otherwise the old pair stays.
void finish_or_undo() {
  // If the key was renamed but the certificate wasn't, the two fit and the certificate is renamed
  // now. If a new key wasn't renamed yet, its certificate doesn't fit the old key and is dropped.
  if (exists(kPreparedCertificateFile) &&
      keys::belong_together({sys::read_file(kPreparedCertificateFile), sys::read_file(kCertificateKeyFile)}))
    put_in_place(kPreparedCertificateFile, kCertificateFile);
  drop_prepared();
}

// The root domain stands for none.
std::optional<std::string> read_search_domain() {
  try {
    const auto domain = read_resolv_conf().settings.search;
    return domain == "." ? std::nullopt : domain;
  } catch (const Error& error) {
    logging::warn("the certificate has no search domain: {}", error.message());
    return {};
  }
}

// Has the API daemon serve new connections with the files as they are now. Throws where it can't.
Async<void> reload_certificate() {
  if (!co_await tell_daemon(kApiPidFile, "reload-certificate"))
    logging::info("the API daemon doesn't run now; it will serve with the new certificate");
}

}  // namespace

std::shared_ptr<http::TlsAcceptorSlot> make_api_tls() {
  // The ciphers are passed as a function, not as values read now. The prepared certificate is
  // named too, for the moment in which the new key is in place and its certificate isn't.
  return std::make_shared<http::TlsAcceptorSlot>(kCertificateKeyFile, kCertificateFile, kPreparedCertificateFile,
                                                 configured_ciphers);
}

void try_api_ciphers(const http::TlsCiphers& ciphers) {
  try {
    http::TlsAcceptorSlot(kCertificateKeyFile, kCertificateFile).try_browser(ciphers);
  } catch (const Error& error) {
    throw Error("the API daemon can't serve with these ciphers - {}", chain(error));
  }
}

void write_api_certificate_files(const keys::CertificatePair& pair) {
  const auto lock = lock_certificate();
  // Leftovers are settled first, or the prepared certificate that fits the current key could be
  // overwritten.
  finish_or_undo();
  try {
    prepare(kPreparedKeyFile, pair.private_key, "private key");
    prepare(kPreparedCertificateFile, pair.certificate, "file");
    try_prepared(pair.certificate);
    // Last step in the try block for a reason: once the key is in place, the prepared certificate
    // is the one that fits it, and drop_prepared() would destroy it. If the rename after the block
    // fails, it stays for finish_or_undo().
    put_in_place(kPreparedKeyFile, kCertificateKeyFile);
  } catch (...) {
    drop_prepared();
    throw;
  }
  put_in_place(kPreparedCertificateFile, kCertificateFile);
}

void finish_interrupted_replacement() {
  // Looks without the lock, so that the usual start doesn't wait for it; finish_or_undo() looks
  // again with it held.
  if (!exists(kPreparedKeyFile) && !exists(kPreparedCertificateFile)) return;
  const auto lock = lock_certificate();
  finish_or_undo();
}

void regenerate_self_signed_certificate(bool force) {
  // Comes before the check for existing files, which doesn't notice a key and certificate that
  // don't fit. Its lock is released before the writing takes it again.
  finish_interrupted_replacement();
  if (!force && exists(kCertificateKeyFile) && exists(kCertificateFile)) return;
  write_api_certificate_files(
      keys::create_self_signed_certificate("Quorvex Fleet Console", sys::nodename(), read_search_domain()));
}

keys::CertificateInfo read_certificate_info() {
  return keys::certificate_info_from_pem("proxy.pem", sys::read_named_file(kCertificateFile));
}

Async<void> install_certificate(std::string certificates, std::optional<std::string> private_key) {
  co_await async::blocking([=] {
    // Without a new key the certificate is paired with the one in use; checked_pair() gets both
    // before a file is written.
    const std::string key = private_key ? *private_key : sys::read_named_file(kCertificateKeyFile);
    write_api_certificate_files(keys::checked_pair(certificates, key));
  });
  co_await reload_certificate();
}

Async<void> remove_certificate() {
  co_await async::blocking([] {
    const std::string missing = text::system_error(ENOENT);
    // A missing certificate ends the command, a missing key is just logged. Nothing is unlinked:
    // the forced regeneration replaces both files, so the daemon keeps a pair to serve with.
    if (!exists(kCertificateFile)) throw Error("failed to unlink {} - {}", text::quoted(kCertificateFile), missing);
    if (!exists(kCertificateKeyFile))
      logging::error("failed to remove certificate private key {} - {}", text::quoted(kCertificateKeyFile), missing);
    regenerate_self_signed_certificate(true);
  });
  co_await reload_certificate();
}

}  // namespace server

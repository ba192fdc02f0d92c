/*
 * Writes the API's key and certificate files, creates a self-signed pair where one is needed, and
 * tells the running API daemon to reload its certificate. Writing and reloading are separate
 * steps, so new files alone send no command.
 */
#include "server/src/api_certificate.hpp"

#include "daemon/command_socket.hpp"
#include "server/src/startup.hpp"
#include "sys/file.hpp"
#include "sys/host.hpp"
#include "sys/read.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace server {
namespace {

void write_file(const char* path, const std::string& content, std::string_view what) {
  try {
    sys::replace_file_atomically(path, content, sys::get_priv_api_readable_create_options(), true);
  } catch (const Error& error) {
    throw Error("error writing certificate {} - {}", what, error.message());
  }
}

// Takes the first search or domain line and its first name: "search a.test b.test" gives "a.test".
// Both prefixes are 7 characters long, hence the fixed offset. A keyword without a name loses its
// trailing blank to the trim and is skipped.
std::optional<std::string> read_search_domain() {
  std::string text = sys::read_file("/etc/resolv.conf");
  for (std::string_view line : text::split_lines(text)) {
    line = text::trim(line);
    if (!line.starts_with("search ") && !line.starts_with("domain ")) continue;
    std::string_view domains = text::trim(line.substr(7));
    return std::string(domains.substr(0, domains.find_first_of(" \t")));
  }
  return std::nullopt;
}

}  // namespace

void write_api_certificate_files(const acme::CertificatePair& pair) {
  write_file(kCertificateKeyFile, pair.private_key, "private key");
  write_file(kCertificateFile, pair.certificate, "file");
}

void regenerate_self_signed_certificate(bool force) {
  std::error_code ignored;
  // Key and certificate belong together, so if either is missing both are made anew. With the
  // error code, a failed check counts as missing instead of throwing.
  if (!force && std::filesystem::exists(kCertificateKeyFile, ignored) &&
      std::filesystem::exists(kCertificateFile, ignored))
    return;
  write_api_certificate_files(
      acme::create_self_signed_certificate("Quorvex Fleet Console", sys::nodename(), read_search_domain()));
}

Async<void> send_reload_certificate_command() {
  co_await daemons::send_control_command(daemons::read_pid_file(kApiPidFile), "reload-certificate");
}

}  // namespace server

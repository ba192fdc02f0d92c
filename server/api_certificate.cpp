/*
 * Writes the API's certificate and private key, makes a self-signed pair where one is missing, and
 * tells the running API daemon to reload. Writing and reloading are separate steps: no function
 * here does both, so a caller who replaces the files sends the command afterwards.
 */
#include "server/api_certificate.hpp"

#include <sstream>

#include "daemon/command_socket.hpp"
#include "server/startup.hpp"
#include "sys/file.hpp"
#include "sys/host.hpp"
#include "sys/read.hpp"
#include "text/error.hpp"

namespace server {
namespace {

void write_file(const char* path, const std::string& content, std::string_view what) {
  try {
    sys::replace_file_atomically(path, content, sys::get_priv_api_readable_create_options(), true);
  } catch (const Error& error) {
    throw Error("error writing certificate {} - {}", what, error.message());
  }
}

// The last line counts. The root domain, ".", stands for none.
std::optional<std::string> read_search_domain() {
  // Each matching line overwrites the one before, and only its first name is taken: "search lan
  // corp" yields lan.
  std::optional<std::string> found;
  std::istringstream lines(sys::read_file("/etc/resolv.conf"));
  for (std::string line, name, domain; std::getline(lines, line);)
    if (std::istringstream words(line); words >> name >> domain && (name == "search" || name == "domain"))
      found = domain;
  return found == "." ? std::nullopt : found;
}

}  // namespace

void write_api_certificate_files(const keys::CertificatePair& pair) {
  write_file(kCertificateKeyFile, pair.private_key, "private key");
  write_file(kCertificateFile, pair.certificate, "file");
}

void regenerate_self_signed_certificate(bool force) {
  std::error_code ignored;
  // A key fits only its own certificate, so if either file is missing both are made anew. With an
  // error code passed in, exists() doesn't throw: a file that can't be examined counts as missing.
  if (!force && std::filesystem::exists(kCertificateKeyFile, ignored) &&
      std::filesystem::exists(kCertificateFile, ignored))
    return;
  write_api_certificate_files(
      keys::create_self_signed_certificate("Quorvex Fleet Console", sys::nodename(), read_search_domain()));
}

Async<void> send_reload_certificate_command() {
  co_await daemons::send_control_command(daemons::read_pid_file(kApiPidFile), "reload-certificate");
}

}  // namespace server

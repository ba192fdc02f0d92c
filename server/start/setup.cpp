/*
 * Puts in place what the daemons expect on the host: directories with fixed owners and modes, a
 * file where the index page belongs, and keys with a certificate. The functions share no state and
 * report failure by throwing an error that says which step failed. create_directories goes on
 * after a refusal to gather them all, while run_setup_command stops at the first step that fails.
 */
#include "server/start/setup.hpp"

#include <fcntl.h>

#include "access-control/sessions.hpp"
#include "acme/accounts.hpp"
#include "auth-api/keys.hpp"
#include "server/host/api_certificate.hpp"
#include "server/start/pages.hpp"
#include "sys/directory.hpp"
#include "text/error.hpp"

namespace server {

void create_directories() {
  sys::SystemUser root = sys::lookup_root_user(), api = sys::lookup_api_user();
  // Parents stand before their children, as the loop below creates in this order. In
  // /run/quorvex-fleet-console, 01770 lets the API user's group add files, while the sticky bit
  // keeps it from removing those of root.
  struct {
    const char* path;
    mode_t mode;
    uid_t owner;
  } const directories[] = {
      {"/etc/quorvex-fleet-console", 01770, api.uid},        {"/etc/quorvex-fleet-console/auth", 0750, root.uid},
      {"/etc/quorvex-fleet-console/access", 0750, root.uid}, {"/etc/quorvex-fleet-console/autoinst", 0750, api.uid},
      {"/run/quorvex-fleet-console", 01770, root.uid},       {"/var/log/quorvex-fleet-console", 0755, root.uid},
      {"/var/lib/quorvex-fleet-console", 0755, api.uid},     {"/var/cache/quorvex-fleet-console", 0755, api.uid},
      {"/var/log/quorvex-fleet-console/api", 0755, api.uid}, {"/run/quorvex-fleet-console/api-cache", 0750, api.uid},
  };
  std::string refusals;
  const auto create = [&](const char* path, const sys::CreateOptions& options, bool fail_on_mismatch) {
    try {
      sys::create_directory_checked(path, options, fail_on_mismatch);
    } catch (const Error& error) {
      // Kept instead of thrown, so that a single run names all directories that were refused,
      // separated by commas.
      refusals += (refusals.empty() ? "" : ", ") + error.message();
    }
  };
  for (const auto& [path, mode, owner] : directories) create(path, {mode, owner, api.gid}, true);
  for (const char* secret : {acme::kDirectory, acme::kAccountsDirectory})
    create(secret, {0700, root.uid, root.gid}, false);
  if (!refusals.empty()) throw Error("{}; the README tells what to do after a restore", refusals);
  // Lies below /var/lib/quorvex-fleet-console from the table, so it comes after the throw above.
  sys::CreateOptions job_states{0750, api.uid, api.gid};
  try {
    sys::create_path("/var/lib/quorvex-fleet-console/jobstates", job_states, job_states);
  } catch (const Error& error) {
    throw Error("unable to create job state dir - {}", error.message());
  }
}

void keep_index_page_present() {
  const std::filesystem::path directory = kWebDirectory;
  try {
    sys::create_path(directory);
  } catch (const Error&) {
    throw with_context("failed to create javascript directory");
  }
  // Without O_TRUNC, a page that is already there keeps its content; a missing one becomes an
  // empty file.
  sys::Fd(open((directory / "index.hbs").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
}

// Takes a plain function pointer, so the lambdas passed below must capture nothing.
static void make(std::string_view what, void (*generate)()) {
  try {
    generate();
  } catch (const Error& error) {
    throw Error("unable to generate {} - {}", what, error.message());
  }
}

void run_setup_command() {
  make("auth key", auth_api::generate_auth_key);
  make("csrf key", auth_api::generate_csrf_key);
  make("session salts", [] { access_control::session_salt(identity::root_userid()); });
  make("TLS certs", [] { regenerate_self_signed_certificate(false); });
}

}  // namespace server

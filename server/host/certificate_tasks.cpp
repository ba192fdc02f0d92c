/*
 * Runs ACME work on the API daemon's certificate as worker tasks. A start reads the configuration,
 * and for a revocation also the present certificate, before it spawns the task, so the task works
 * on what was there at that moment. Orders end in install_certificate and revocations in
 * remove_certificate. A renewal takes the same path as a first order and differs in its worker
 * type alone.
 */
#include "server/host/certificate_tasks.hpp"

#include "acme/order.hpp"
#include "logging/log.hpp"
#include "server/host/api_certificate.hpp"
#include "sys/time.hpp"

namespace server {
namespace {

using Task = std::shared_ptr<const daemons::WorkerTask>;

// 30 * 86400, to be added to an epoch time in seconds.
constexpr std::int64_t kThirtyDays = 2592000;  // in seconds

std::string account_in(const acme::AcmeCertificateConfig& config) {
  return config.acme ? config.acme->account : "default";
}

// Both arguments come by value: the coroutine needs copies of its own that outlast its
// suspensions.
Async<void> order(Task task, acme::AcmeCertificateConfig config) {
  if (config.domains().empty()) throw Error("No domains configured to be ordered from an ACME server.");
  auto [account, plugins] = co_await async::blocking([name = account_in(config)] {
    return std::pair(acme::load_acme_account(name), acme::plugins_file.read().value);
  });
  // The plugin callback refers to the local plugins, which stay alive because this coroutine waits
  // here until the order is through.
  const auto issued = co_await acme::order_certificate(
      task, {.account = std::move(account), .domains = config.domains(), .plugin = [&](const std::string& id) {
               return acme::create_challenge_plugin(plugins, id);
             }});
  co_await install_certificate(issued.certificate, issued.private_key);
}

Async<void> revoke(Task task, std::string account, std::string certificate) {
  logging::info("Revoking old certificate");
  acme::AcmeClient client(co_await async::blocking([=] { return acme::load_acme_account(account); }));
  // Must come before the removal: if the authority refuses or the task is aborted here, the
  // exception leaves the present certificate in place.
  co_await until_aborted(task, client.revoke_certificate(keys::certificate_to_der(certificate)));
  logging::info("Deleting certificate and regenerating a self-signed one");
  co_await remove_certificate();
}

}  // namespace

bool is_certificate_due() {
  const auto end = read_certificate_info().notafter;
  // A certificate without an end is never due, an expired one is. One that ends in exactly 2592000
  // seconds isn't due yet, with 2591999 left it is.
  return end && *end < sys::epoch_i64() + kThirtyDays;
}

identity::Upid start_certificate_order(std::string worker_type, std::string auth_id) {
  return daemons::spawn_worker_task(
      {.worker_type = std::move(worker_type), .worker_id = {}, .auth_id = std::move(auth_id)},
      [config = acme::certificate_config.read().value](Task task) { return order(std::move(task), config); });
}

std::optional<identity::Upid> renew_certificate_if_due(std::string auth_id) {
  // Checked first, so that a host without ACME domains doesn't even read its certificate.
  if (acme::certificate_config.read().value.domains().empty()) return {};
  if (is_certificate_due()) return start_certificate_order(kRenewedCertificate, std::move(auth_id));
  logging::info("Certificate does not expire within the next 30 days, not renewing.");
  return {};
}

identity::Upid start_certificate_revocation(std::string auth_id) {
  // Read here and not in the task, so that a failure reaches the caller and no task starts.
  const std::string account = account_in(acme::certificate_config.read().value);
  const std::string certificate = read_certificate_info().pem.value();
  return daemons::spawn_worker_task({.worker_type = "acme-revoke-cert", .worker_id = {}, .auth_id = std::move(auth_id)},
                                    [=](Task task) { return revoke(std::move(task), account, certificate); });
}

}  // namespace server

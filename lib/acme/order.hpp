// From the names to their certificate: an order, a proof for each name, and the wait until the authority has signed.
#pragma once
#include "acme/challenge.hpp"
#include "keys/certificate.hpp"

namespace acme {

struct WantedCertificate {
  std::string account;
  std::vector<AcmeDomain> domains;
};

// Runs in a worker task, which it ends at once when asked to stop, after taking back what it has set up. Nothing where
// no domains are wanted. Waits with `wait`, for an hour at most for a status that doesn't change.
Async<std::optional<keys::CertificatePair>> order_acme_certificate(std::shared_ptr<const daemons::WorkerTask> task,
                                                                   WantedCertificate wanted,
                                                                   decltype(Proof::wait) wait = async::sleep);

}  // namespace acme

// From the names to their certificate: an order, a proof for each name, and the wait until the authority has signed.
#pragma once
#include "acme/challenge.hpp"
#include "keys/certificate.hpp"

namespace acme {

struct CertificateOrder {
  AcmeAccountFile account;
  std::vector<AcmeDomain> domains;                                                // one at least
  std::function<std::unique_ptr<ChallengePlugin>(const std::string& id)> plugin;  // null where there is none
  Clock clock = {};
};

// Runs in a worker task and ends at once when that is asked to stop, after taking back what it has set up. Waits for an
// hour at most for each proof, and for the signature. The certificate is what the authority has sent: check it.
Async<keys::CertificatePair> order_certificate(std::shared_ptr<const daemons::WorkerTask> task, CertificateOrder order);

}  // namespace acme

// How an authority is shown that a name belongs to this host: something is set up that it then looks at.
#pragma once
#include <memory>

#include "acme/client.hpp"
#include "acme/config.hpp"
#include "daemon/worker_task.hpp"

namespace acme {

// The time that an order takes. In tests it passes at once.
struct Clock {
  using Steady = std::chrono::steady_clock;
  std::function<Async<void>(Steady::duration)> sleep = async::sleep;
  std::function<Steady::time_point()> now = Steady::now;
};

// One name that is to be proved, in the task that orders the certificate.
struct Proof {
  std::shared_ptr<const daemons::WorkerTask> task;
  const AcmeClient& client;
  const AcmeDomain& domain;
  const Authorization& authorization;
  const Clock& clock;

  const Challenge& challenge(std::string_view type) const;  // the first one of this type
};

// Logs to the task. A teardown may follow at any time, also when the setup has failed half-way.
class ChallengePlugin {
 public:
  virtual ~ChallengePlugin() = default;
  virtual Async<std::string> setup(const Proof& proof) = 0;  // returns the URL of the challenge
  virtual Async<void> teardown(const Proof& proof) = 0;
};

// Null where there is no plugin with this id.
std::unique_ptr<ChallengePlugin> create_challenge_plugin(const Plugins& plugins, const std::string& id);

}  // namespace acme

// Which support the nodes of the remotes have paid for, as they tell it themselves.
#pragma once
#include "async/semaphore.hpp"
#include "zek-api-types/subscriptions.hpp"
#include "zek-config/remotes.hpp"

namespace server {

// What was learned less than `max_age` seconds ago is good enough; nodes that didn't say are asked again each time.
// Whoever asks for several remotes gives all the same places.
Async<zek::NodeSubscriptions> get_subscription_states(zek_config::Remote remote, std::int64_t max_age,
                                                      async::Semaphore places);

}  // namespace server

// Which support the nodes of the remotes have paid for, as they tell it themselves.
#pragma once
#include "server/remotes/patience.hpp"
#include "zek-api-types/subscriptions.hpp"

namespace server {

// What was learned less than `max_age` seconds ago is good enough; nodes that didn't say are asked again each time.
Async<zek::NodeSubscriptions> get_subscription_states(zek_config::Remote remote, std::int64_t max_age,
                                                      Patience patience);

}  // namespace server

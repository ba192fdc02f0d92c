// Which nodes of the fleet have updates pending, as it was found out last: every six hours, and on request.
#pragma once
#include "async/async.hpp"
#include "zek-api-types/updates.hpp"
#include "zek-config/remotes.hpp"

namespace server::remote_updates {

// What is known of these remotes and no others. This blocks.
zek::UpdateSummary read_cached_update_summary(const std::vector<zek_config::Remote>& remotes);

// Asks every node of these remotes. What is known of others stays, as long as they are configured.
Async<void> refresh_remote_updates(std::vector<zek_config::Remote> remotes);

// The background job: all remotes.
Async<void> refresh_all_remote_updates();

// Remembers what one node has just told. A failure is only logged.
Async<void> update_cached_node_summary(zek_config::Remote remote, std::string node, zek::NodeUpdateSummary summary);

void forget_update_summary(const std::string& remote);  // this blocks

}  // namespace server::remote_updates

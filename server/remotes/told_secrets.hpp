// A cluster is told the API token of another one when a guest moves there, and may repeat it whenever it says
// something, years later and under another name. So it is also known by its addresses.
#pragma once
#include "client/api_client.hpp"
#include "zek-config/remotes.hpp"

namespace server {

// To be called before the cluster is told the secret of the remote `target`. This blocks.
void remember_told_secret(const zek_config::Remote& cluster, const std::string& target);

// For the clients of this cluster: the secrets that those remotes have today.
client::ApiClient::Told secrets_told_to(const zek_config::Remote& cluster);

}  // namespace server

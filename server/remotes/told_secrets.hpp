// Which secrets of other clusters a cluster was told. They are never forgotten: it may repeat them years later, and
// under another name. So it is also known by its addresses.
#pragma once
#include "client/api_client.hpp"
#include "zek-config/remotes.hpp"

namespace server {

// To be called before the cluster is told. This blocks.
void remember_told_secret(const zek_config::Remote& cluster, std::string_view secret);

// For the clients of this cluster, which hide it in all that they are answered.
client::ApiClient::Told secrets_told_to(const zek_config::Remote& cluster);

}  // namespace server

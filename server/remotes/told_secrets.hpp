// Which secrets of other clusters a cluster was told. They are never forgotten: it may repeat them years later.
#pragma once
#include "client/discreet.hpp"

namespace server {

// To be called before the cluster is told. This blocks.
void remember_told_secret(const std::string& cluster, std::string_view secret);

// Null for a cluster that was never told anything.
std::shared_ptr<const client::ToldSecrets> secrets_told_to(const std::string& cluster);

}  // namespace server

// What remotes say about themselves, as the system's own resources. What a remote leaves out becomes an empty text or
// 0.
#pragma once
#include "vxq-api-types/cluster.hpp"
#include "zek-api-types/resources.hpp"

namespace server {

// Nothing where the entry is of no kind that the system shows.
std::optional<zek::Resource> convert_cluster_resource(std::string_view remote, vxq::ClusterResource entry);

}  // namespace server

// What remotes say about themselves, as the system's own resources. What a remote leaves out becomes an empty text or
// 0.
#pragma once
#include "dqz-api-types/datastore.hpp"
#include "dqz-api-types/node.hpp"
#include "vxq-api-types/cluster.hpp"
#include "zek-api-types/resources.hpp"

namespace server {

// Nothing where the entry is of no kind that the system shows.
std::optional<zek::Resource> convert_cluster_resource(std::string_view remote, vxq::ClusterResource entry);

zek::DqzNodeResource dqz_node_resource(std::string_view remote, const dqz::NodeStatus& status);
// The configuration is null where the server has none for the datastore.
zek::DqzDatastoreResource dqz_datastore_resource(std::string_view remote, dqz::DataStoreStatusListItem usage,
                                                 const dqz::DataStoreConfig* config);

}  // namespace server

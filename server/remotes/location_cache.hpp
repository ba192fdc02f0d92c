// Where on earth the nodes of the remotes stand, as is configured there.
#pragma once
#include "dqz-api-types/node.hpp"
#include "server/remotes/patience.hpp"
#include "vxq-client/client.hpp"

namespace server {

using Location = dqz::NodeLocation;

struct CachedLocationInfo {
  std::map<std::string, Location> node_locations;  // by node

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&CachedLocationInfo::node_locations>("The locations of the nodes.").defaulted().unless_empty()};
  }
};

// Nothing where no node has a location. What was learned less than `max_age` seconds ago is good enough; of a remote
// that doesn't answer, whatever was learned last. Throws where that is nothing at all.
Async<std::optional<CachedLocationInfo>> get_remote_location_info(zek_config::Remote remote, std::int64_t max_age,
                                                                  Patience patience);

// As the cluster tells them now. A node without a location of its own is where its cluster is; one that doesn't answer
// is where it was known to be.
Async<std::optional<CachedLocationInfo>> fetch_node_locations(vxq::VxqClient cluster,
                                                              std::optional<CachedLocationInfo> known);

}  // namespace server

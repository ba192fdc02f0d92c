// Learns which node of a cluster answers behind each configured host, and whether it does.
#pragma once

namespace server {

void start_node_mapping();

}  // namespace server

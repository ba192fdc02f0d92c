// Learns which node of a cluster answers behind each configured host, and whether it does.
#pragma once
#include "async/async.hpp"

namespace server {

Async<void> update_node_mapping();

}  // namespace server

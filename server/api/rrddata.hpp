// What was measured in the last hour, day, week, month, year or decade: the entry "rrddata" of many directories.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router host_rrddata, remote_rrddata;  // of the console itself and of its collecting
extern const router::Router cluster_node_rrddata, cluster_storage_rrddata, machine_rrddata, container_rrddata;
extern const router::Router backup_server_rrddata, datastore_rrddata;

}  // namespace api

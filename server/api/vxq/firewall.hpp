#pragma once
#include "router/router.hpp"

namespace api {

// The firewalls of one cluster, node or guest.
extern const router::Router cluster_firewall, node_firewall, machine_firewall, container_firewall;

// What is on, and how many rules there are.
extern const router::Router firewall_status, cluster_firewall_status, node_firewall_status;

}  // namespace api

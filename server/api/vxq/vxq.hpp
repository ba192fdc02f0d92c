// Hypervisor clusters, a source file for each branch.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router vxq_branch, virtual_machines, containers, cluster_nodes, cluster_remotes, cluster_tasks;

// The firewalls of one cluster, node or guest.
extern const router::Router cluster_firewall, node_firewall, machine_firewall, container_firewall;

// What is on, and how many rules there are.
extern const router::Router firewall_status, cluster_firewall_status, node_firewall_status;

extern const router::Router machine_migration, container_migration;                // within the cluster
extern const router::Router machine_remote_migration, container_remote_migration;  // to another one

}  // namespace api

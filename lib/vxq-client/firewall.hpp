// Firewalls of clusters, nodes and guests.
#pragma once
#include "vxq-api-types/firewall.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

inline constexpr Call<void(UpdateClusterFirewallOptions)> update_cluster_firewall_options{
    "PUT cluster/firewall/options"};
inline constexpr Call<void(std::string, UpdateNodeFirewallOptions)> update_node_firewall_options{
    "PUT nodes/{node}/firewall/options"};
inline constexpr Call<void(std::string, Vmid, UpdateGuestFirewallOptions)> update_qemu_firewall_options{
    "PUT nodes/{node}/qemu/{vmid}/firewall/options"};
inline constexpr Call<void(std::string, Vmid, UpdateGuestFirewallOptions)> update_lxc_firewall_options{
    "PUT nodes/{node}/lxc/{vmid}/firewall/options"};

}  // namespace vxq

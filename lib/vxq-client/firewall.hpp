// Firewalls of clusters, nodes and guests.
#pragma once
#include "vxq-api-types/firewall.hpp"
#include "vxq-api-types/tasks.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// Given last to the log calls of nodes, virtual machines and containers; their paths show no
// query, since these members supply it. All four are unsigned, so none can be negative.
struct FirewallLogQuery {
  std::optional<std::uint64_t> limit, since, start, until;

  static constexpr auto fields() {
    using Q = FirewallLogQuery;
    // `Q` just shortens the pointers to members. A member left out of this list would be unknown
    // to the schema.
    return schema::Fields{schema::members<&Q::limit, &Q::since, &Q::start, &Q::until>};
  }
};

// Of the cluster.
inline constexpr Call<std::vector<ListFirewallRules>()> list_cluster_firewall_rules{"GET cluster/firewall/rules"};
inline constexpr Call<ClusterFirewallOptions()> get_cluster_firewall_options{"GET cluster/firewall/options"};
// Takes `UpdateClusterFirewallOptions`, not the `ClusterFirewallOptions` that the read gives, so
// what was read has to be carried over into the other type.
inline constexpr Call<void(UpdateClusterFirewallOptions)> update_cluster_firewall_options{
    "PUT cluster/firewall/options"};
inline constexpr Call<std::vector<FirewallMacro>()> list_cluster_firewall_macros{"GET cluster/firewall/macros"};
// The type is optional; guests use this same enumeration in `list_qemu_firewall_refs` and
// `list_lxc_firewall_refs`.
inline constexpr Call<std::vector<FirewallRef>(std::optional<ClusterFirewallRefsType>)> list_cluster_firewall_refs{
    "GET cluster/firewall/refs?type={type}"};
inline constexpr Call<std::vector<FirewallAlias>()> list_cluster_firewall_aliases{"GET cluster/firewall/aliases"};
// The alias's name isn't in the path here, so it has to come within `CreateFirewallAlias`; update
// and delete take it as an argument.
inline constexpr Call<void(CreateFirewallAlias)> create_cluster_firewall_alias{"POST cluster/firewall/aliases"};
inline constexpr Call<void(std::string, UpdateFirewallAlias)> update_cluster_firewall_alias{
    "PUT cluster/firewall/aliases/{name}"};
// `digest` is a query parameter, as this call has no struct to hold it.
inline constexpr Call<void(std::string, std::optional<std::string>)> delete_cluster_firewall_alias{
    "DELETE cluster/firewall/aliases/{name}?digest={digest}"};
// Lists the sets themselves; `list_cluster_firewall_ipset_entries` lists what is in one of them,
// under the same path with the set's name added.
inline constexpr Call<std::vector<FirewallIpSetListItem>()> list_cluster_firewall_ipsets{"GET cluster/firewall/ipset"};
// Removes a whole set. A single entry goes with `delete_cluster_firewall_ipset_entry`, whose path
// has `{cidr}` in addition.
inline constexpr Call<void(std::string, std::optional<bool>)> delete_cluster_firewall_ipset{
    "DELETE cluster/firewall/ipset/{name}?force={force}"};
inline constexpr Call<std::vector<FirewallIpSet>(std::string)> list_cluster_firewall_ipset_entries{
    "GET cluster/firewall/ipset/{name}"};
// Adding is a POST to the set, so the new entry is described in `AddFirewallIpSetEntry` and not in
// the path, as it is for the calls on an existing one.
inline constexpr Call<void(std::string, AddFirewallIpSetEntry)> add_cluster_firewall_ipset_entry{
    "POST cluster/firewall/ipset/{name}"};
// An untyped `JsonValue`, unlike the `FirewallIpSet` of the list, so the caller has to check for
// the members it wants.
inline constexpr Call<JsonValue(std::string, std::string)> get_cluster_firewall_ipset_entry{
    "GET cluster/firewall/ipset/{name}/{cidr}"};
// Set first, then entry, both plain strings. `{cidr}` counts as one segment of the path, though in
// CIDR notation a slash sets off the prefix length.
inline constexpr Call<void(std::string, std::string, UpdateFirewallIpSetEntry)> update_cluster_firewall_ipset_entry{
    "PUT cluster/firewall/ipset/{name}/{cidr}"};
inline constexpr Call<void(std::string, std::string, std::optional<std::string>)> delete_cluster_firewall_ipset_entry{
    "DELETE cluster/firewall/ipset/{name}/{cidr}?digest={digest}"};

// Of a node.
inline constexpr Call<std::vector<ListFirewallRules>(std::string)> list_node_firewall_rules{
    "GET nodes/{node}/firewall/rules"};
inline constexpr Call<NodeFirewallOptions(std::string)> get_node_firewall_options{"GET nodes/{node}/firewall/options"};
// A node has option types of its own, apart from those of the cluster and of guests.
inline constexpr Call<void(std::string, UpdateNodeFirewallOptions)> update_node_firewall_options{
    "PUT nodes/{node}/firewall/options"};
// The lines come in the type used for task logs, but as a bare vector; `get_node_task_log` wraps
// them in a response.
inline constexpr Call<std::vector<TaskLogLine>(std::string, FirewallLogQuery)> get_node_firewall_log{
    "GET nodes/{node}/firewall/log"};

// Of a virtual machine.
inline constexpr Call<std::vector<ListFirewallRules>(std::string, Vmid)> list_qemu_firewall_rules{
    "GET nodes/{node}/qemu/{vmid}/firewall/rules"};
// Virtual machines and containers share `GuestFirewallOptions` and its update type, so a change of
// either reaches both.
inline constexpr Call<GuestFirewallOptions(std::string, Vmid)> get_qemu_firewall_options{
    "GET nodes/{node}/qemu/{vmid}/firewall/options"};
inline constexpr Call<void(std::string, Vmid, UpdateGuestFirewallOptions)> update_qemu_firewall_options{
    "PUT nodes/{node}/qemu/{vmid}/firewall/options"};
inline constexpr Call<std::vector<TaskLogLine>(std::string, Vmid, FirewallLogQuery)> get_qemu_firewall_log{
    "GET nodes/{node}/qemu/{vmid}/firewall/log"};
inline constexpr Call<std::vector<FirewallRef>(std::string, Vmid, std::optional<ClusterFirewallRefsType>)>
    list_qemu_firewall_refs{"GET nodes/{node}/qemu/{vmid}/firewall/refs?type={type}"};
// From here on the calls mirror the cluster's for aliases and sets, with node and `vmid` put
// before the other arguments.
inline constexpr Call<std::vector<FirewallAlias>(std::string, Vmid)> list_qemu_firewall_aliases{
    "GET nodes/{node}/qemu/{vmid}/firewall/aliases"};
inline constexpr Call<void(std::string, Vmid, CreateFirewallAlias)> create_qemu_firewall_alias{
    "POST nodes/{node}/qemu/{vmid}/firewall/aliases"};
inline constexpr Call<void(std::string, Vmid, std::string, UpdateFirewallAlias)> update_qemu_firewall_alias{
    "PUT nodes/{node}/qemu/{vmid}/firewall/aliases/{name}"};
inline constexpr Call<void(std::string, Vmid, std::string, std::optional<std::string>)> delete_qemu_firewall_alias{
    "DELETE nodes/{node}/qemu/{vmid}/firewall/aliases/{name}?digest={digest}"};
inline constexpr Call<std::vector<FirewallIpSetListItem>(std::string, Vmid)> list_qemu_firewall_ipsets{
    "GET nodes/{node}/qemu/{vmid}/firewall/ipset"};
// `force` is for the set as a whole; the removal of one entry takes a `digest` in the query
// instead.
inline constexpr Call<void(std::string, Vmid, std::string, std::optional<bool>)> delete_qemu_firewall_ipset{
    "DELETE nodes/{node}/qemu/{vmid}/firewall/ipset/{name}?force={force}"};
inline constexpr Call<std::vector<FirewallIpSet>(std::string, Vmid, std::string)> list_qemu_firewall_ipset_entries{
    "GET nodes/{node}/qemu/{vmid}/firewall/ipset/{name}"};
inline constexpr Call<void(std::string, Vmid, std::string, AddFirewallIpSetEntry)> add_qemu_firewall_ipset_entry{
    "POST nodes/{node}/qemu/{vmid}/firewall/ipset/{name}"};
// Node, guest, set, entry: `("n1", 100, "s", entry)` asks below
// `nodes/n1/qemu/100/firewall/ipset/s/`.
inline constexpr Call<JsonValue(std::string, Vmid, std::string, std::string)> get_qemu_firewall_ipset_entry{
    "GET nodes/{node}/qemu/{vmid}/firewall/ipset/{name}/{cidr}"};
inline constexpr Call<void(std::string, Vmid, std::string, std::string, UpdateFirewallIpSetEntry)>
    update_qemu_firewall_ipset_entry{"PUT nodes/{node}/qemu/{vmid}/firewall/ipset/{name}/{cidr}"};
inline constexpr Call<void(std::string, Vmid, std::string, std::string, std::optional<std::string>)>
    delete_qemu_firewall_ipset_entry{"DELETE nodes/{node}/qemu/{vmid}/firewall/ipset/{name}/{cidr}?digest={digest}"};

// Of a container.
inline constexpr Call<std::vector<ListFirewallRules>(std::string, Vmid)> list_lxc_firewall_rules{
    "GET nodes/{node}/lxc/{vmid}/firewall/rules"};
// The container calls repeat those for virtual machines one by one, with `lxc` for `qemu` in the
// path. A `Vmid` is a bare number that doesn't tell the kinds apart, so the caller has to choose
// the matching call.
inline constexpr Call<GuestFirewallOptions(std::string, Vmid)> get_lxc_firewall_options{
    "GET nodes/{node}/lxc/{vmid}/firewall/options"};
inline constexpr Call<void(std::string, Vmid, UpdateGuestFirewallOptions)> update_lxc_firewall_options{
    "PUT nodes/{node}/lxc/{vmid}/firewall/options"};
inline constexpr Call<std::vector<TaskLogLine>(std::string, Vmid, FirewallLogQuery)> get_lxc_firewall_log{
    "GET nodes/{node}/lxc/{vmid}/firewall/log"};
inline constexpr Call<std::vector<FirewallRef>(std::string, Vmid, std::optional<ClusterFirewallRefsType>)>
    list_lxc_firewall_refs{"GET nodes/{node}/lxc/{vmid}/firewall/refs?type={type}"};
inline constexpr Call<std::vector<FirewallAlias>(std::string, Vmid)> list_lxc_firewall_aliases{
    "GET nodes/{node}/lxc/{vmid}/firewall/aliases"};
inline constexpr Call<void(std::string, Vmid, CreateFirewallAlias)> create_lxc_firewall_alias{
    "POST nodes/{node}/lxc/{vmid}/firewall/aliases"};
inline constexpr Call<void(std::string, Vmid, std::string, UpdateFirewallAlias)> update_lxc_firewall_alias{
    "PUT nodes/{node}/lxc/{vmid}/firewall/aliases/{name}"};
inline constexpr Call<void(std::string, Vmid, std::string, std::optional<std::string>)> delete_lxc_firewall_alias{
    "DELETE nodes/{node}/lxc/{vmid}/firewall/aliases/{name}?digest={digest}"};
inline constexpr Call<std::vector<FirewallIpSetListItem>(std::string, Vmid)> list_lxc_firewall_ipsets{
    "GET nodes/{node}/lxc/{vmid}/firewall/ipset"};
inline constexpr Call<void(std::string, Vmid, std::string, std::optional<bool>)> delete_lxc_firewall_ipset{
    "DELETE nodes/{node}/lxc/{vmid}/firewall/ipset/{name}?force={force}"};
inline constexpr Call<std::vector<FirewallIpSet>(std::string, Vmid, std::string)> list_lxc_firewall_ipset_entries{
    "GET nodes/{node}/lxc/{vmid}/firewall/ipset/{name}"};
// One `AddFirewallIpSetEntry` serves cluster, virtual machines and containers, so a member added
// for one of them turns up in the others.
inline constexpr Call<void(std::string, Vmid, std::string, AddFirewallIpSetEntry)> add_lxc_firewall_ipset_entry{
    "POST nodes/{node}/lxc/{vmid}/firewall/ipset/{name}"};
inline constexpr Call<JsonValue(std::string, Vmid, std::string, std::string)> get_lxc_firewall_ipset_entry{
    "GET nodes/{node}/lxc/{vmid}/firewall/ipset/{name}/{cidr}"};
inline constexpr Call<void(std::string, Vmid, std::string, std::string, UpdateFirewallIpSetEntry)>
    update_lxc_firewall_ipset_entry{"PUT nodes/{node}/lxc/{vmid}/firewall/ipset/{name}/{cidr}"};
// Five arguments, four of them text: set and entry swapped would still compile.
inline constexpr Call<void(std::string, Vmid, std::string, std::string, std::optional<std::string>)>
    delete_lxc_firewall_ipset_entry{"DELETE nodes/{node}/lxc/{vmid}/firewall/ipset/{name}/{cidr}?digest={digest}"};

}  // namespace vxq

// Ceph on the nodes of a cluster.
#pragma once
#include "vxq-api-types/ceph.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// The Ceph cluster as a whole, whichever node is asked.
inline constexpr Call<JsonValue()> get_ceph_cluster_status{"GET cluster/ceph/status"};
// The signature holds types only, so arguments meet the placeholders of the path by position; a
// struct that no placeholder names, as in `init_ceph`, comes last.
inline constexpr Call<JsonValue(std::optional<ClusterCephMetadataScope>)> get_ceph_metadata{
    "GET cluster/ceph/metadata?scope={scope}"};
inline constexpr Call<std::vector<CephFlagInfo>()> list_ceph_flags{"GET cluster/ceph/flags"};
// Sets flags as a task and gives its identifier, while `set_ceph_flag`, for a single flag, answers
// with nothing to wait on.
inline constexpr Call<VxqUpid(SetCephFlags)> set_ceph_flags{"PUT cluster/ceph/flags"};
inline constexpr Call<bool(CephFlagInfoName)> get_ceph_flag{"GET cluster/ceph/flags/{flag}"};
// The flag's name goes into the path, not into `SetCephFlag`.
inline constexpr Call<void(CephFlagInfoName, SetCephFlag)> set_ceph_flag{"PUT cluster/ceph/flags/{flag}"};

// Set-up, configuration and services.
inline constexpr Call<void(std::string, InitCeph)> init_ceph{"POST nodes/{node}/ceph/init"};
inline constexpr Call<JsonValue(std::string)> get_ceph_node_status{"GET nodes/{node}/ceph/status"};
inline constexpr Call<std::vector<CephConfigDbEntry>(std::string)> get_ceph_config_db{"GET nodes/{node}/ceph/cfg/db"};
inline constexpr Call<std::string(std::string)> get_ceph_config_raw{"GET nodes/{node}/ceph/cfg/raw"};
// `{keys}` is one string, whatever number of keys it holds. It's sent as `config-keys`: the word
// in braces isn't the name that the server sees.
inline constexpr Call<JsonValue(std::string, std::string)> get_ceph_config_values{
    "GET nodes/{node}/ceph/cfg/value?config-keys={keys}"};
inline constexpr Call<std::string(std::string)> get_ceph_crush_map{"GET nodes/{node}/ceph/crush"};
// Both numbers have the same type and `limit` comes first: `(node, 50, 100)` asks for
// `limit=50&start=100`.
inline constexpr Call<std::vector<CephLogLine>(std::string, std::optional<std::uint64_t>, std::optional<std::uint64_t>)>
    get_ceph_log{"GET nodes/{node}/ceph/log?limit={limit}&start={start}"};
inline constexpr Call<JsonValue(std::string)> list_ceph_rules{"GET nodes/{node}/ceph/rules"};
// Node and `id` are both plain strings, so the compiler can't tell if they were swapped: the order
// is node, action, id, service.
inline constexpr Call<CephCmdSafety(std::string, GetCephCmdSafetyAction, std::string, GetCephCmdSafetyService)>
    check_ceph_cmd_safety{"GET nodes/{node}/ceph/cmd-safety?action={action}&id={id}&service={service}"};
// The result names a task, not its outcome; that's found by passing its `to_string()` with the
// node to `get_node_task_status`.
inline constexpr Call<VxqUpid(std::string, CephServiceParams)> start_ceph_services{"POST nodes/{node}/ceph/start"};
inline constexpr Call<VxqUpid(std::string, CephServiceParams)> stop_ceph_services{"POST nodes/{node}/ceph/stop"};
inline constexpr Call<VxqUpid(std::string, CephServiceParams)> restart_ceph_services{"POST nodes/{node}/ceph/restart"};

// Monitors, managers, metadata servers and file systems.
inline constexpr Call<std::vector<CephMon>(std::string)> list_ceph_mons{"GET nodes/{node}/ceph/mon"};
inline constexpr Call<VxqUpid(std::string, std::string, CreateCephMon)> create_ceph_mon{
    "POST nodes/{node}/ceph/mon/{monid}"};
inline constexpr Call<VxqUpid(std::string, std::string)> delete_ceph_mon{"DELETE nodes/{node}/ceph/mon/{monid}"};
inline constexpr Call<std::vector<CephMgr>(std::string)> list_ceph_mgrs{"GET nodes/{node}/ceph/mgr"};
// `std::nullptr_t` has one value, so the caller writes `nullptr` as third argument: it takes the
// place of a parameter struct, with nothing to set in it.
inline constexpr Call<VxqUpid(std::string, std::string, std::nullptr_t)> create_ceph_mgr{
    "POST nodes/{node}/ceph/mgr/{id}"};
inline constexpr Call<VxqUpid(std::string, std::string)> delete_ceph_mgr{"DELETE nodes/{node}/ceph/mgr/{id}"};
inline constexpr Call<std::vector<CephMds>(std::string)> list_ceph_mds{"GET nodes/{node}/ceph/mds"};
inline constexpr Call<VxqUpid(std::string, std::string, CreateCephMds)> create_ceph_mds{
    "POST nodes/{node}/ceph/mds/{name}"};
inline constexpr Call<VxqUpid(std::string, std::string)> delete_ceph_mds{"DELETE nodes/{node}/ceph/mds/{name}"};
inline constexpr Call<std::vector<CephFs>(std::string)> list_ceph_fs{"GET nodes/{node}/ceph/fs"};
inline constexpr Call<VxqUpid(std::string, std::string, CreateCephFs)> create_ceph_fs{
    "POST nodes/{node}/ceph/fs/{name}"};
// Two flags of one type, pools before storages: `(node, name, true, std::nullopt)` sets
// `remove-pools` and leaves the other open. The keys have hyphens here but underscores in
// `delete_ceph_pool`; they are part of the request, so they can't simply be made alike.
inline constexpr Call<VxqUpid(std::string, std::string, std::optional<bool>, std::optional<bool>)> delete_ceph_fs{
    "DELETE nodes/{node}/ceph/fs/{name}?remove-pools={pools}&remove-storages={storages}"};

// Storage daemons. Their list is a tree of all of them by place.
inline constexpr Call<JsonValue(std::string)> list_ceph_osds{"GET nodes/{node}/ceph/osd"};
// No id in this path, whereas the calls on an existing daemon need a numeric `osdid`.
inline constexpr Call<VxqUpid(std::string, CreateCephOsd)> create_ceph_osd{"POST nodes/{node}/ceph/osd"};
inline constexpr Call<VxqUpid(std::string, std::int64_t, std::optional<bool>)> delete_ceph_osd{
    "DELETE nodes/{node}/ceph/osd/{osdid}?cleanup={cleanup}"};
// Gives no task identifier, so there's nothing to follow afterwards; the same goes for `out` and
// `scrub`.
inline constexpr Call<void(std::string, std::int64_t, std::nullptr_t)> mark_ceph_osd_in{
    "POST nodes/{node}/ceph/osd/{osdid}/in"};
inline constexpr Call<void(std::string, std::int64_t, std::nullptr_t)> mark_ceph_osd_out{
    "POST nodes/{node}/ceph/osd/{osdid}/out"};
inline constexpr Call<void(std::string, std::int64_t, ScrubCephOsd)> scrub_ceph_osd{
    "POST nodes/{node}/ceph/osd/{osdid}/scrub"};
inline constexpr Call<CephOsdMetadata(std::string, std::int64_t)> get_ceph_osd_metadata{
    "GET nodes/{node}/ceph/osd/{osdid}/metadata"};
inline constexpr Call<CephOsdLvInfo(std::string, std::int64_t, std::optional<CephOsdMetadataDevicesDevice>)>
    get_ceph_osd_lv_info{"GET nodes/{node}/ceph/osd/{osdid}/lv-info?type={type}"};

// Pools.
inline constexpr Call<std::vector<CephPool>(std::string)> list_ceph_pools{"GET nodes/{node}/ceph/pool"};
inline constexpr Call<CephPoolStatus(std::string, std::string, std::optional<bool>)> get_ceph_pool_status{
    "GET nodes/{node}/ceph/pool/{name}/status?verbose={verbose}"};
// There's no pool name in the path, so it has to come within `CreateCephPool`; `update_ceph_pool`
// takes it as second argument instead.
inline constexpr Call<VxqUpid(std::string, CreateCephPool)> create_ceph_pool{"POST nodes/{node}/ceph/pool"};
inline constexpr Call<VxqUpid(std::string, std::string, UpdateCephPool)> update_ceph_pool{
    "PUT nodes/{node}/ceph/pool/{name}"};
// Three flags of one type, told apart by their order alone: `(node, name, false, true, false)`
// sets `remove_ecprofile` and neither of the others.
inline constexpr Call<VxqUpid(std::string, std::string, std::optional<bool>, std::optional<bool>, std::optional<bool>)>
    delete_ceph_pool{
        "DELETE nodes/{node}/ceph/pool/{name}"
        "?force={force}&remove_ecprofile={profile}&remove_storages={storages}"};

}  // namespace vxq

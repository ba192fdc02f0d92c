// Configuration, disks and snapshots of guests.
#pragma once
#include "vxq-api-types/guest_actions.hpp"
#include "vxq-api-types/guest_config.hpp"
#include "vxq-api-types/guests.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// As the guest runs now with `current`, else as it will be after its next start.
inline constexpr Call<QemuConfig(std::string, Vmid, std::optional<bool>, std::optional<std::string>)> get_qemu_config{
    "GET nodes/{node}/qemu/{vmid}/config?current={current}&snapshot={snapshot}"};
inline constexpr Call<LxcConfig(std::string, Vmid, std::optional<bool>, std::optional<std::string>)> get_lxc_config{
    "GET nodes/{node}/lxc/{vmid}/config?current={current}&snapshot={snapshot}"};
// Virtual machines and containers share `PendingConfigValue`, though `get_qemu_config` and
// `get_lxc_config` give types of their own.
inline constexpr Call<std::vector<PendingConfigValue>(std::string, Vmid)> get_qemu_pending{
    "GET nodes/{node}/qemu/{vmid}/pending"};
inline constexpr Call<std::vector<PendingConfigValue>(std::string, Vmid)> get_lxc_pending{
    "GET nodes/{node}/lxc/{vmid}/pending"};

// Has the same path as `update_qemu_config_async`, which uses POST. This one answers with nothing,
// so there's no task to follow.
inline constexpr Call<void(std::string, Vmid, UpdateQemuConfig)> update_qemu_config{
    "PUT nodes/{node}/qemu/{vmid}/config"};
// The identifier is optional: an answer may come without a task, so test the result before asking
// for a task's state.
inline constexpr Call<std::optional<VxqUpid>(std::string, Vmid, UpdateQemuConfigAsync)> update_qemu_config_async{
    "POST nodes/{node}/qemu/{vmid}/config"};
// Containers have just this form, which gives no task.
inline constexpr Call<void(std::string, Vmid, UpdateLxcConfig)> update_lxc_config{"PUT nodes/{node}/lxc/{vmid}/config"};
// Asks about the node, not about a guest: there's no `{vmid}` in the path, and `arch` may be left
// unset.
inline constexpr Call<std::vector<QemuCpuModel>(std::string, std::optional<ClusterResourceHostArch>)>
    list_qemu_cpu_models{"GET nodes/{node}/capabilities/qemu/cpu?arch={arch}"};

// A PUT like `update_qemu_config`, but with a task, so the answer alone doesn't say how the resize
// ended.
inline constexpr Call<VxqUpid(std::string, Vmid, QemuResize)> resize_qemu_disk{"PUT nodes/{node}/qemu/{vmid}/resize"};
inline constexpr Call<VxqUpid(std::string, Vmid, LxcResize)> resize_lxc_volume{"PUT nodes/{node}/lxc/{vmid}/resize"};
inline constexpr Call<VxqUpid(std::string, Vmid, QemuMoveDisk)> move_qemu_disk{
    "POST nodes/{node}/qemu/{vmid}/move_disk"};
// The last segment differs by kind, `move_volume` here and `move_disk` for a virtual machine, so
// changing `qemu` to `lxc` in the path isn't enough.
inline constexpr Call<VxqUpid(std::string, Vmid, MoveLxcVolume)> move_lxc_volume{
    "POST nodes/{node}/lxc/{vmid}/move_volume"};

inline constexpr Call<std::vector<QemuSnapshot>(std::string, Vmid)> list_qemu_snapshots{
    "GET nodes/{node}/qemu/{vmid}/snapshot"};
inline constexpr Call<std::vector<LxcSnapshot>(std::string, Vmid)> list_lxc_snapshots{
    "GET nodes/{node}/lxc/{vmid}/snapshot"};
inline constexpr Call<VxqUpid(std::string, Vmid, CreateQemuSnapshot)> create_qemu_snapshot{
    "POST nodes/{node}/qemu/{vmid}/snapshot"};
inline constexpr Call<VxqUpid(std::string, Vmid, CreateLxcSnapshot)> create_lxc_snapshot{
    "POST nodes/{node}/lxc/{vmid}/snapshot"};
// The third argument names the snapshot. The path of `create_qemu_snapshot` has no such place, so
// there the name has to come in the struct.
inline constexpr Call<VxqUpid(std::string, Vmid, std::string, std::optional<bool>)> delete_qemu_snapshot{
    "DELETE nodes/{node}/qemu/{vmid}/snapshot/{snapname}?force={force}"};
inline constexpr Call<VxqUpid(std::string, Vmid, std::string, std::optional<bool>)> delete_lxc_snapshot{
    "DELETE nodes/{node}/lxc/{vmid}/snapshot/{snapname}?force={force}"};
// `RollbackGuestSnapshot` is one type for both kinds of guest, unlike the two structs that create
// a snapshot.
inline constexpr Call<VxqUpid(std::string, Vmid, std::string, RollbackGuestSnapshot)> rollback_qemu_snapshot{
    "POST nodes/{node}/qemu/{vmid}/snapshot/{snapname}/rollback"};
inline constexpr Call<VxqUpid(std::string, Vmid, std::string, RollbackGuestSnapshot)> rollback_lxc_snapshot{
    "POST nodes/{node}/lxc/{vmid}/snapshot/{snapname}/rollback"};
// Answers without a task, unlike creating, deleting and rolling back.
inline constexpr Call<void(std::string, Vmid, std::string, UpdateGuestSnapshotConfig)> update_qemu_snapshot_config{
    "PUT nodes/{node}/qemu/{vmid}/snapshot/{snapname}/config"};
inline constexpr Call<void(std::string, Vmid, std::string, UpdateGuestSnapshotConfig)> update_lxc_snapshot_config{
    "PUT nodes/{node}/lxc/{vmid}/snapshot/{snapname}/config"};

}  // namespace vxq

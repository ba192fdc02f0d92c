// Virtual machines and containers.
#pragma once
#include "vxq-api-types/guest_actions.hpp"
#include "vxq-api-types/guests.hpp"
#include "vxq-api-types/migration.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// `full` exists for virtual machines alone; `list_lxc_guests` takes just the node.
inline constexpr Call<std::vector<VmEntry>(std::string, std::optional<bool>)> list_qemu_guests{
    "GET nodes/{node}/qemu?full={full}"};
inline constexpr Call<std::vector<LxcEntry>(std::string)> list_lxc_guests{"GET nodes/{node}/lxc"};
// Reading ends in `status/current`, while the actions put their own word in that place, such as
// `start` or `shutdown`.
inline constexpr Call<QemuStatus(std::string, Vmid)> get_qemu_status{"GET nodes/{node}/qemu/{vmid}/status/current"};
inline constexpr Call<LxcStatus(std::string, Vmid)> get_lxc_status{"GET nodes/{node}/lxc/{vmid}/status/current"};

// The `VxqUpid` names the task that starts the guest and doesn't say that the guest runs; ask
// `get_node_task_status` for the task or `get_qemu_status` for the guest.
inline constexpr Call<VxqUpid(std::string, Vmid, StartQemuGuest)> start_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/status/start"};
inline constexpr Call<VxqUpid(std::string, Vmid, StopQemuGuest)> stop_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/status/stop"};
inline constexpr Call<VxqUpid(std::string, Vmid, ShutdownQemuGuest)> shutdown_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/status/shutdown"};
// Has no twin among the container calls below, which are start, stop and shutdown.
inline constexpr Call<VxqUpid(std::string, Vmid, ResumeQemuGuest)> resume_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/status/resume"};
// Takes a struct of its own, not that of `start_qemu_guest`; the same goes for stop and shutdown.
inline constexpr Call<VxqUpid(std::string, Vmid, StartLxcGuest)> start_lxc_guest{
    "POST nodes/{node}/lxc/{vmid}/status/start"};
inline constexpr Call<VxqUpid(std::string, Vmid, StopLxcGuest)> stop_lxc_guest{
    "POST nodes/{node}/lxc/{vmid}/status/stop"};
inline constexpr Call<VxqUpid(std::string, Vmid, ShutdownLxcGuest)> shutdown_lxc_guest{
    "POST nodes/{node}/lxc/{vmid}/status/shutdown"};

// Migration within the cluster, and to another one.
inline constexpr Call<QemuMigratePreconditions(std::string, Vmid, std::optional<std::string>)>
    get_qemu_migrate_preconditions{"GET nodes/{node}/qemu/{vmid}/migrate?target={target}"};
// `get_qemu_migrate_preconditions` asks with GET on this same path and gets its target from the
// query; here the target has to come in the struct.
inline constexpr Call<VxqUpid(std::string, Vmid, MigrateQemuGuest)> migrate_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/migrate"};
inline constexpr Call<VxqUpid(std::string, Vmid, MigrateLxcGuest)> migrate_lxc_guest{
    "POST nodes/{node}/lxc/{vmid}/migrate"};
// `{node}` and `{vmid}` name the guest where it is now; the other cluster has to be described in
// `RemoteMigrateQemuGuest`.
inline constexpr Call<VxqUpid(std::string, Vmid, RemoteMigrateQemuGuest)> remote_migrate_qemu_guest{
    "POST nodes/{node}/qemu/{vmid}/remote_migrate"};
inline constexpr Call<VxqUpid(std::string, Vmid, RemoteMigrateLxcGuest)> remote_migrate_lxc_guest{
    "POST nodes/{node}/lxc/{vmid}/remote_migrate"};

}  // namespace vxq

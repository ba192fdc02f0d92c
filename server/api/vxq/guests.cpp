// The virtual machines and containers of a cluster.
#include "server/api/vxq/guests.hpp"

#include "server/api/remote_method.hpp"
#include "server/api/rrddata.hpp"
#include "vxq-client/guests.hpp"

using namespace router;

namespace api {
namespace {

// Whoever may see the remote sees all of its guests.
template <class Guest>
void keep_visible(const RpcEnvironment& env, std::string_view remote, std::vector<Guest>& guests) {
  const auto users = access_control::CachedUserInfo::load();
  const identity::Authid caller = access_control::caller_of(env);
  auto may_see = [&](auto... below) {
    const std::array<std::string_view, 2 + sizeof...(below)> path{"resource", remote, below...};
    return (users->lookup_privs_details(caller, path).held & access_control::kResourceAudit) != 0;
  };
  if (may_see()) return;
  std::erase_if(guests, [&](const Guest& guest) { return !may_see("guest", std::to_string(guest.vmid)); });
}

template <auto List>
auto list_guests(InNodes parameters, RpcEnvironment env)
    -> std::invoke_result_t<decltype(List), const VxqClient&, std::string> {
  check_list_access(env, parameters.remote);
  auto guests = co_await list_on_nodes(parameters, List);
  keep_visible(env, parameters.remote, guests);
  co_return guests;
}

// A call that takes options, all of which stay as the cluster has them.
template <const auto& Call>
constexpr auto act = [](const VxqClient& cluster, InGuest guest) { return cluster(Call, *guest.node, guest.vmid, {}); };

constexpr Permission kMayList = privilege("resource/{remote}", access_control::kResourceAudit);
constexpr Permission kMayManage = privilege("resource/{remote}/guest/{vmid}", access_control::kResourceManage);

}  // namespace

static constexpr ApiMethod kListMachines = api_method<
    list_guests<[](const VxqClient& cluster, std::string node) { return cluster(vxq::list_qemu_guests, node, {}); }>>(
    {.description = "Query the remote's list of qemu VMs. If no node is provided, the all nodes are queried.",
     .access = &kMayList});
static constexpr ApiMethod kListContainers = api_method<
    list_guests<[](const VxqClient& cluster, std::string node) { return cluster(vxq::list_lxc_guests, node); }>>(
    {.description = "Query the remote's list of lxc containers. If no node is provided, the all nodes are queried.",
     .access = &kMayList});

static constexpr auto kMachineDirectories = subdirectories({
    {"resume", &remote_post<"Resume a paused or suspended remote qemu vm.", kMayManage, act<vxq::resume_qemu_guest>>},
    {"rrddata", &machine_rrddata},
    {"shutdown",
     &remote_post<"Perform a shutdown of a remote qemu vm.", kMayManage, act<vxq::shutdown_qemu_guest>, Tracking::off>},
    {"start", &remote_post<"Start a remote qemu vm.", kMayManage, act<vxq::start_qemu_guest>>},
    {"stop", &remote_post<"Stop a remote qemu vm.", kMayManage, act<vxq::stop_qemu_guest>, Tracking::off>},
});
static constexpr auto kContainerDirectories = subdirectories({
    {"rrddata", &container_rrddata},
    {"shutdown",
     &remote_post<"Perform a shutdown of a remote lxc container.", kMayManage, act<vxq::shutdown_lxc_guest>>},
    {"start", &remote_post<"Start a remote lxc container.", kMayManage, act<vxq::start_lxc_guest>>},
    {"stop", &remote_post<"Stop a remote lxc container.", kMayManage, act<vxq::stop_lxc_guest>>},
});

static constexpr Router kMachine{.get = &directory_index<kMachineDirectories>, .subdirectories = kMachineDirectories};
static constexpr Router kContainer{.get = &directory_index<kContainerDirectories>,
                                   .subdirectories = kContainerDirectories};

constinit const Router virtual_machines{.get = &kListMachines, .match_all = {"vmid", &kMachine}};
constinit const Router containers{.get = &kListContainers, .match_all = {"vmid", &kContainer}};

}  // namespace api

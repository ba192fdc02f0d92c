// The host's network interfaces. Changes wait in a pending copy of their file until they are applied or reverted.
#include "access-control/user_info.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "network/host_config.hpp"
#include "network/rules.hpp"
#include "server/api/nodes/host.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using network::Interface, network::InterfaceUpdater, network::NetworkConfig;

struct ListedInterface : Interface {
  std::string iface, digest;

  static constexpr RecordOptions options{.description = "Network Interface configuration"};
  static constexpr auto fields() {
    return Fields{Interface::fields(), field<&ListedInterface::iface>(network::kInterfaceName),
                  field<&ListedInterface::digest>(kDigest)};
  }
};

struct ShownInterface : Interface {
  std::string digest;

  static constexpr RecordOptions options{.description = "Network Interface configuration"};
  static constexpr auto fields() { return Fields{Interface::fields(), field<&ShownInterface::digest>(kDigest)}; }
};

struct AtInterface : AtHost {
  std::string iface;

  static constexpr auto fields() {
    return Fields{AtHost::fields(), field<&AtInterface::iface>(network::kInterfaceName)};
  }
};

struct CreateInterface : InterfaceUpdater {
  std::string node, iface;

  static constexpr RecordOptions options{.description = "Create network interface configuration."};
  static constexpr auto fields() {
    return Fields{InterfaceUpdater::fields(), field<&CreateInterface::node>(zek::kNode),
                  field<&CreateInterface::iface>(network::kInterfaceName)};
  }
};

struct UpdateInterface : AtInterface {
  std::optional<std::string> digest;
  Update<InterfaceUpdater> changes;

  static constexpr RecordOptions options{.description = "Update network interface config."};
  static constexpr auto fields() {
    return Fields{AtInterface::fields(), field<&UpdateInterface::digest>(kDigest), update<&UpdateInterface::changes>()};
  }
};

struct DeleteInterface : AtInterface {
  std::optional<std::string> digest;

  static constexpr auto fields() { return Fields{AtInterface::fields(), field<&DeleteInterface::digest>(kDigest)}; }
};

bool may_modify(const RpcEnvironment& env, const std::string& path) {
  return access_control::CachedUserInfo::load()->holds(access_control::caller_of(env), path,
                                                       access_control::kSystemModify);
}

// A file that not everybody on the host may read can hold passwords, in lines that the console doesn't know.
Interface visible_part(Interface interface, bool shows_all) {
  if (!shows_all) interface.lines = interface.lines6 = {};
  return interface;
}

std::vector<ListedInterface> list_interfaces(AtHost, RpcEnvironment env) {
  auto [config, digest, is_private] = network::read_network_config();
  const bool shows_all = !is_private || may_modify(env, "system/network/interfaces");
  std::vector<ListedInterface> list;
  for (auto& [name, interface] : config.interfaces)
    if (name != "lo") list.push_back({visible_part(std::move(interface), shows_all), name, digest});
  if (std::string changes = network::network_config_changes(); shows_all && !changes.empty())
    env.set_result_attribute("changes", std::move(changes));
  env.set_result_attribute("digest", digest);
  return list;
}

ShownInterface read_interface(AtInterface at, RpcEnvironment env) {
  auto [config, digest, is_private] = network::read_network_config();
  env.set_result_attribute("digest", digest);
  const bool shows_all = !is_private || may_modify(env, "system/network/interfaces/" + at.iface);
  return {visible_part(std::move(config.lookup(at.iface)), shows_all), digest};
}

// The interface to create stands in the body of the request, which the access rule of the method can't see.
void create_interface(CreateInterface given, RpcEnvironment env) {
  const std::string path = "system/network/interfaces/" + given.iface;
  if (!may_modify(env, path)) throw Error::http(403, "missing permissions 'System.Modify' on '/{}'", path);
  if (!given.type) throw Error("missing parameter 'type'");
  network::edit_network_config({}, [&](NetworkConfig& config) { create_interface(config, given.iface, given); });
}

void update_interface(UpdateInterface given, RpcEnvironment) {
  network::edit_network_config(given.digest,
                               [&](NetworkConfig& config) { update_interface(config, given.iface, given.changes); });
}

void delete_interface(DeleteInterface at, RpcEnvironment) {
  network::edit_network_config(at.digest, [&](NetworkConfig& config) {
    config.lookup(at.iface);
    config.interfaces.erase(at.iface);
  });
}

void apply_changes(const daemons::WorkerTask& task) {
  logging::info("{}", network::apply_network_config() ? "applied the pending changes" : "there are no pending changes");
  logging::info("reloading the network");
  for (const auto& [name, attributes] : network::network_reload([&] { return task.abort_requested.is_set(); }))
    logging::warn("'{}' is still in another state than its configuration describes{}{}", name,
                  attributes.empty() ? "" : ": ", fmt::join(attributes, ", "));
}

identity::Upid reload_network(AtHost, RpcEnvironment env) {
  network::check_ifupdown2_installed();
  return daemons::spawn_blocking_task({"srvreload", "networking", access_control::caller_of(env).to_string()},
                                      apply_changes);
}

void revert_changes(AtHost, RpcEnvironment env) {
  env.set_result_attribute("reverted", network::revert_network_config());
}

constexpr Permission kMayAuditInterfaces = privilege("system/network/interfaces", access_control::kSystemAudit);
constexpr Permission kMayAuditInterface = privilege("system/network/interfaces/{iface}", access_control::kSystemAudit);
constexpr Permission kMayModifyInterfaces = privilege("system/network/interfaces", access_control::kSystemModify);
constexpr Permission kMayModifyInterface =
    privilege("system/network/interfaces/{iface}", access_control::kSystemModify);

constexpr ApiMethod kList = api_method<list_interfaces>(
    {.description = "List all network devices", .access = &kMayAuditInterfaces, .is_protected = true});
constexpr ApiMethod kRead = api_method<read_interface>(
    {.description = "Read a network interface configuration.", .access = &kMayAuditInterface, .is_protected = true});
constexpr ApiMethod kCreate = api_method<create_interface>(
    {.description = "Create network interface configuration.",
     .access = &anybody,
     .access_description = "The user needs System.Modify on /system/network/interfaces/{iface}.",
     .is_protected = true});
constexpr ApiMethod kUpdate = api_method<update_interface>(
    {.description = "Update network interface config.", .access = &kMayModifyInterface, .is_protected = true});
constexpr ApiMethod kDelete = api_method<delete_interface>(
    {.description = "Remove network interface configuration.", .access = &kMayModifyInterface, .is_protected = true});
constexpr ApiMethod kReload =
    api_method<reload_network>({.description = "Reload network configuration (requires ifupdown2).",
                                .access = &kMayModifyInterfaces,
                                .is_protected = true});
constexpr ApiMethod kRevert =
    api_method<revert_changes>({.description = "Revert network configuration (rm /etc/network/interfaces.new).",
                                .access = &kMayModifyInterfaces,
                                .is_protected = true});

constexpr Router kInterface{.get = &kRead, .put = &kUpdate, .del = &kDelete};

}  // namespace

constinit const Router node_network{
    .get = &kList, .put = &kReload, .post = &kCreate, .del = &kRevert, .match_all = {"iface", &kInterface}};

}  // namespace api

// Guests move to another node or to another cluster. The cluster where they are does it; the console asks it to.
#include "http/url.hpp"
#include "logging/log.hpp"
#include "server/api/remote_method.hpp"
#include "server/api/vxq/vxq.hpp"
#include "server/remotes/node_mapping.hpp"
#include "server/remotes/told_secrets.hpp"
#include "vxq-client/guests.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek_config::NodeUrl, zek_config::Remote;

// The options of a migration, and the guest.
template <class Options>
struct Migration : Options {
  std::string remote;
  std::optional<std::string> node;  // where the guest is
  std::uint32_t vmid = 0;

  static constexpr auto guest() {
    return Fields{field<&Migration::remote>(Remote::kId), field<&Migration::node>(zek::kNode),
                  field<&Migration::vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1})};
  }
};

constexpr IntegerSchema kBandwidth{.description = "Override I/O bandwidth limit (in KiB/s).", .minimum = 0};
constexpr Schema kStorage{StringSchema{.description = "Mappings of source storages to target storages."}},
    kBridge{StringSchema{.description = "Mappings of source bridges to remote bridges."}};
constexpr ArraySchema kStorages{.description = "List of storage mappings", .items = &kStorage},
    kBridges{.description = "List of bridge mappings", .items = &kBridge};

// Within the cluster.

struct MigrateMachine : Migration<vxq::MigrateQemuGuest> {
  static constexpr auto fields() {
    return Fields{
        field<&MigrateMachine::bwlimit>(kBandwidth),
        field<&MigrateMachine::force>("Allow to migrate VMs with local devices.",
                                      BooleanSchema{.default_value = false}),
        field<&MigrateMachine::migration_network>("CIDR of the (sub) network that is used for migration.",
                                                  StringSchema{.format = &cidr_pattern}),
        field<&MigrateMachine::migration_type>(
            "Migration traffic is encrypted using an SSH tunnel by default. On secure,\ncompletely private networks "
            "this can be disabled to increase performance."),
        field<&MigrateMachine::online>("Perform an online migration if the vm is running."),
        field<&MigrateMachine::target>(zek::kNode),
        field<&MigrateMachine::targetstorage>(kStorages).named("target-storage"),
        field<&MigrateMachine::with_local_disks>("Enable live storage migration for local disks."),
        guest()};
  }
};

struct MigrateContainer : Migration<vxq::MigrateLxcGuest> {
  static constexpr auto fields() {
    return Fields{field<&MigrateContainer::bwlimit>(kBandwidth),
                  field<&MigrateContainer::online>("Attempt an online migration if the container is running."),
                  field<&MigrateContainer::restart>("Perform a restart-migration if the container is running."),
                  field<&MigrateContainer::target>(zek::kNode),
                  field<&MigrateContainer::target_storage>(kStorages),
                  field<&MigrateContainer::timeout>("Shutdown timeout for restart-migrations."),
                  guest()};
  }
};

template <const auto& kMigrate, Literal kind, class Parameters>
Async<zek::RemoteUpid> migrate(Parameters guest, RpcEnvironment) {
  logging::info("in-cluster migration requested for remote {} {} {} to node {}", guest.remote, kind.view(), guest.vmid,
                guest.target);
  const VxqClient cluster = server::connect_to_cluster(guest.remote);
  if (!guest.node) guest.node = co_await find_guest_node(guest.remote, cluster, guest.vmid, Purpose::change);
  if (*guest.node == guest.target) throw Error("refusing migration to the same node");
  const auto task = co_await cluster(kMigrate, *guest.node, guest.vmid, guest);
  co_return co_await take_task(guest.remote, task.text, Tracking::on);
}

// To another cluster.

template <class Options>
struct RemoteMigration : Migration<Options> {
  std::string target;
  std::optional<std::string> endpoint;

  static constexpr auto common() {
    return Fields{
        field<&RemoteMigration::bwlimit>(kBandwidth),
        field<&RemoteMigration::remove>("Delete the original VM and related data after successful migration.",
                                        BooleanSchema{.default_value = false})
            .named("delete"),
        field<&RemoteMigration::online>("Perform an online migration if the vm is running.",
                                        BooleanSchema{.default_value = false}),
        field<&RemoteMigration::target_bridge>(kBridges),
        field<&RemoteMigration::target_storage>(kStorages),
        field<&RemoteMigration::target_vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1}),
        RemoteMigration::guest(),
        field<&RemoteMigration::target>(Remote::kId),
        field<&RemoteMigration::endpoint>("The target endpoint to use for the connection.").named("target-endpoint")};
  }
  static constexpr auto fields() {
    if constexpr (requires { &RemoteMigration::restart; })
      return Fields{field<&RemoteMigration::restart>("Perform a restart-migration."),
                    field<&RemoteMigration::timeout>("Add a shutdown timeout for the restart-migration."), common()};
    else
      return common();
  }
};

void check_rights(const RpcEnvironment& env, const auto& guest) {
  const auto users = access_control::CachedUserInfo::load();
  const identity::Authid caller = access_control::caller_of(env);
  const std::string there = std::to_string(guest.target_vmid.value_or(guest.vmid)), here = std::to_string(guest.vmid);
  const std::array<std::string_view, 4> to{"resource", guest.target, "guest", there},
      from{"resource", guest.remote, "guest", here};
  if (!(users->lookup_privs_details(caller, to).held & access_control::kResourceMigrate))
    throw Error::http(403, "missing PRIV_RESOURCE_MIGRATE on target remote+vmid");
  if (guest.remove == true) users->check_privs(caller, from, access_control::kResourceDelete);
}

// The node with this address, or the first that isn't known to be out of reach. None that leads to another cluster.
NodeUrl choose_node(const Remote& target, const std::optional<std::string>& endpoint) {
  const auto known = server::remote_mapping_cache();
  std::vector<NodeUrl> nodes(target.nodes.begin(), target.nodes.end());
  std::erase_if(nodes,
                [astray = known->astray(target.id)](const auto& node) { return astray.contains(node.hostname); });
  if (endpoint) {
    for (const NodeUrl& node : nodes)
      if (node.hostname == *endpoint) return node;
    throw Error("{} not configured for target cluster", *endpoint);
  }
  if (nodes.empty()) throw Error("no nodes configured for target cluster");
  for (const NodeUrl& node : nodes) {
    const server::HostInfo* host = known->lookup_host(target.id, node.hostname);
    if (!host || host->reachable) return node;
  }
  return nodes.front();
}

// How the source reaches the target, and with which token.
std::string describe_endpoint(const Remote& target, const NodeUrl& node, const std::string& secret) {
  const http::Authority address = http::parse_authority(node.hostname);
  const std::string token = fmt::format("{}={}", target.authid.to_string(), secret);
  if (token.contains(',')) throw Error("the token of remote {} can't be handed on: it contains a comma", target.id);
  std::string text = fmt::format("host={},port={},apitoken={}={}", address.host,
                                 address.port.value_or(client::kVxq.port), client::kVxq.token_scheme, token);
  if (node.fingerprint) text += ",fingerprint=" + *node.fingerprint;
  return text;
}

template <const auto& kMigrate, class Parameters>
Async<zek::RemoteUpid> migrate_to_other_cluster(Parameters guest, RpcEnvironment env) {
  check_rights(env, guest);
  logging::info("remote migration requested");
  if (guest.remote == guest.target) throw Error("source and destination clusters must be different");
  const Remote target = server::configured_remote(guest.target, zek::RemoteType::vxq);
  const Remote source = server::configured_remote(guest.remote, zek::RemoteType::vxq);
  const std::string secret = zek_config::remote_token(target);
  const VxqClient cluster(server::connect_to_remote(source));

  if (!guest.node) guest.node = co_await find_guest_node(guest.remote, cluster, guest.vmid, Purpose::change);
  guest.target_endpoint = describe_endpoint(target, choose_node(target, guest.endpoint), secret);
  guest.remove = guest.remove.value_or(false);
  guest.online = guest.online.value_or(false);
  co_await async::blocking([=] { server::remember_told_secret(source, target.id); });
  logging::info("forwarding remote migration requested");
  logging::info("migrating vm {} of node {}", guest.vmid, *guest.node);
  const auto task = co_await cluster(kMigrate, *guest.node, guest.vmid, guest);
  co_return co_await take_task(guest.remote, task.text, Tracking::on);
}

struct GetPreconditions : InGuest {
  std::optional<std::string> target;

  static constexpr auto fields() { return Fields{InGuest::fields(), field<&GetPreconditions::target>(zek::kNode)}; }
};

template <auto Function>
constexpr ApiMethod migration_method =
    api_method<Function>({.description = "Perform an in-cluster migration of a VM.", .access = &kMayMigrateGuest});

constexpr std::string_view kBothSides =
    "requires PRIV_RESOURCE_MIGRATE on /resource/{remote}/guest/{vmid} for source and target remove and vmid";

}  // namespace

static constexpr ApiMethod kMigrateMachine = migration_method<migrate<vxq::migrate_qemu_guest, "vm", MigrateMachine>>;
static constexpr ApiMethod kMigrateContainer =
    migration_method<migrate<vxq::migrate_lxc_guest, "ct", MigrateContainer>>;
static constexpr ApiMethod kRemoteMigrateMachine =
    api_method<migrate_to_other_cluster<vxq::remote_migrate_qemu_guest, RemoteMigration<vxq::RemoteMigrateQemuGuest>>>(
        {.description = "Perform a remote migration of a VM.",
         .access = &kMayMigrateGuest,
         .access_description = kBothSides});
static constexpr ApiMethod kRemoteMigrateContainer =
    api_method<migrate_to_other_cluster<vxq::remote_migrate_lxc_guest, RemoteMigration<vxq::RemoteMigrateLxcGuest>>>(
        {.description = "Perform a remote migration of an lxc container.",
         .access = &kMayMigrateGuest,
         .access_description = kBothSides});

constinit const Router machine_migration{
    .get = &remote_method<"Qemu (local) migrate preconditions", kMayMigrateGuest,
                          hand_on<vxq::get_qemu_migrate_preconditions, GetPreconditions>>,
    .post = &kMigrateMachine};
constinit const Router container_migration{.post = &kMigrateContainer};
constinit const Router machine_remote_migration{.post = &kRemoteMigrateMachine},
    container_remote_migration{.post = &kRemoteMigrateContainer};

}  // namespace api

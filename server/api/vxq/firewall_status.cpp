// Which firewalls of the fleet are on, and how many rules they have. Whatever can't be read has no status, and takes
// nothing from the others.
#include "server/api/remote_method.hpp"
#include "server/api/vxq/vxq.hpp"
#include "server/remotes/parallel_fetcher.hpp"
#include "server/remotes/patience.hpp"
#include "server/remotes/resources/scope.hpp"
#include "vxq-client/cluster.hpp"
#include "vxq-client/firewall.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using vxq::ClusterResource;
using zek_config::Remote;

enum class GuestKind : std::uint8_t { lxc, qemu };
constexpr auto words(GuestKind) { return enumeration({{"lxc", "Guest is a LXC"}, {"qemu", "Guets is a QEMU"}}); }

struct FirewallSummary {
  bool enabled;
  std::uint64_t all, active;

  static constexpr RecordOptions options{.description = "Firewall status."};
  static constexpr auto fields() {
    return Fields{field<&FirewallSummary::enabled>("True if the firewall is enabled"),
                  field<&FirewallSummary::all>("The total amount of rules present", IntegerSchema{.minimum = 0}),
                  field<&FirewallSummary::active>("The amount of enabled rules", IntegerSchema{.minimum = 0})};
  }
};
using Status = std::optional<FirewallSummary>;

struct GuestFirewallSummary {
  std::uint32_t vmid;
  std::string name;
  Status status;
  GuestKind kind;

  static constexpr RecordOptions options{.description = "Firewall status of a guest"};
  static constexpr auto fields() {
    return Fields{
        field<&GuestFirewallSummary::vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1}),
        field<&GuestFirewallSummary::name>("Name of the guest."),
        field<&GuestFirewallSummary::status>().null_when_unset(),
        field<&GuestFirewallSummary::kind>("The type of the guest"),
    };
  }
};

struct NodeFirewallSummary {
  std::string node;
  Status status;
  std::vector<GuestFirewallSummary> guests;

  static constexpr RecordOptions options{.description = "Firewall status of a node"};
  static constexpr auto fields() {
    return Fields{field<&NodeFirewallSummary::node>(zek::kNode),
                  field<&NodeFirewallSummary::status>().null_when_unset(),
                  field<&NodeFirewallSummary::guests>("Guests on a node")};
  }
};

struct RemoteFirewallSummary {
  std::string remote;
  Status status;
  std::vector<NodeFirewallSummary> nodes;

  static constexpr RecordOptions options{.description = "Firewall status of a VXQ remote."};
  static constexpr auto fields() {
    return Fields{field<&RemoteFirewallSummary::remote>(Remote::kId),
                  field<&RemoteFirewallSummary::status>().null_when_unset(),
                  field<&RemoteFirewallSummary::nodes>("Nodes in the cluster")};
  }
};

// Asks one cluster or node, one question after the other. After one that is left unanswered it isn't asked any more.
class Questions {
 public:
  explicit Questions(std::string to) : to_(std::move(to)) {}

  bool is_silent() const { return is_silent_; }

  template <class T>
  Async<std::optional<T>> ask(Async<T> question) {
    if (is_silent_) co_return std::nullopt;
    try {
      co_return co_await server::ask_patiently(to_, std::move(question));
    } catch (const async::TimedOut&) {
      is_silent_ = true;
    } catch (const std::exception&) {
    }
    co_return std::nullopt;
  }

 private:
  std::string to_;
  bool is_silent_ = false;
};

template <class Options>
Async<Status> summarize(Questions& questions, Async<Options> options, Async<std::vector<vxq::ListFirewallRules>> rules,
                        bool is_on_by_default) {
  const auto found = co_await questions.ask(std::move(options));
  const auto list = co_await questions.ask(std::move(rules));
  if (!found || !list) co_return std::nullopt;
  const std::optional<std::int64_t> on = 1;
  co_return FirewallSummary{
      .enabled = found->enable ? *found->enable != 0 : is_on_by_default,
      .all = list->size(),
      .active = static_cast<std::uint64_t>(std::ranges::count(*list, on, &vxq::ListFirewallRules::enable))};
}

Async<std::vector<ClusterResource>> list_guests(const VxqClient& cluster) {
  return cluster(vxq::list_cluster_resources, vxq::ClusterResourceKind("vm"));
}

// `guests` are those of the whole cluster.
Async<NodeFirewallSummary> summarize_node(VxqClient cluster, std::string remote, std::string node,
                                          const std::vector<ClusterResource>& guests) {
  Questions questions(fmt::format("{}/{}", remote, node));
  NodeFirewallSummary summary{.node = node};
  summary.status = co_await summarize(questions, cluster(vxq::get_node_firewall_options, node),
                                      cluster(vxq::list_node_firewall_rules, node), true);
  for (const ClusterResource& guest : guests) {
    const bool is_machine = guest.type == "qemu";
    if (guest.node != node || !guest.vmid || !(is_machine || guest.type == "lxc")) continue;
    const auto& options = is_machine ? vxq::get_qemu_firewall_options : vxq::get_lxc_firewall_options;
    const auto& rules = is_machine ? vxq::list_qemu_firewall_rules : vxq::list_lxc_firewall_rules;
    summary.guests.push_back({.vmid = *guest.vmid,
                              .name = guest.name.value_or(""),
                              .status = co_await summarize(questions, cluster(options, node, *guest.vmid),
                                                           cluster(rules, node, *guest.vmid), false),
                              .kind = is_machine ? GuestKind::qemu : GuestKind::lxc});
  }
  co_return summary;
}

// Those who ask several remotes share the places.
Async<RemoteFirewallSummary> summarize_remote(Remote remote, async::Semaphore places) {
  RemoteFirewallSummary summary{.remote = remote.id};
  const VxqClient cluster(server::connect_to_remote(remote));
  auto place = co_await places.acquire();
  Questions questions(remote.id);
  const auto guests = co_await questions.ask(list_guests(cluster));
  if (guests)
    summary.status = co_await summarize(questions, cluster(vxq::get_cluster_firewall_options),
                                        cluster(vxq::list_cluster_firewall_rules), false);
  place.reset();
  if (questions.is_silent()) co_return summary;

  const std::vector<ClusterResource> known = guests.value_or(std::vector<ClusterResource>());
  const auto nodes = co_await server::run_on_nodes(
      remote,
      [&](Remote at, std::string node) { return summarize_node(cluster, std::move(at.id), std::move(node), known); },
      places);
  if (!nodes) co_return RemoteFirewallSummary{.remote = remote.id};
  for (const auto& node : *nodes)
    if (node.result) summary.nodes.push_back(*node.result);
  co_return summary;
}

Async<std::vector<RemoteFirewallSummary>> get_all(NoParameters, RpcEnvironment env) {
  const auto clusters = co_await async::blocking(
      [env] { return server::visible_remotes(server::Scope(env, {}), {.type = zek::RemoteType::vxq}); });
  const async::Semaphore places(server::kCallsAtOnce);
  std::vector<Async<RemoteFirewallSummary>> questions;
  for (const Remote& cluster : clusters) questions.push_back(summarize_remote(cluster, places));
  const auto answers = co_await async::all(std::move(questions));
  std::vector<RemoteFirewallSummary> all;
  for (std::size_t i = 0; i < clusters.size(); ++i)
    all.push_back(answers[i].value_or(RemoteFirewallSummary{.remote = clusters[i].id}));
  co_return all;
}

Async<RemoteFirewallSummary> get_of_remote(InRemote at, RpcEnvironment) {
  return summarize_remote(server::configured_remote(at.remote, zek::RemoteType::vxq),
                          async::Semaphore(server::kCallsAtOnce));
}

}  // namespace

static constexpr ApiMethod kAll = api_method<get_all>(
    {.description = "Get firewall status of all VXQ remotes.",
     .access = &anybody,
     .access_description = "Only remotes for which the user has `Resource.Audit` on `/resource/{remote}` are asked."});
static constexpr ApiMethod kOfRemote =
    api_method<get_of_remote>({.description = "Get firewall status of a specific remote.", .access = &kMayAuditRemote});

constinit const Router firewall_status{.get = &kAll};
constinit const Router cluster_firewall_status{.get = &kOfRemote};
constinit const Router node_firewall_status =
    remote_get<"Get firewall status of a specific node.", kMayAuditRemote,
               [](const VxqClient& cluster, InNode at) -> Async<NodeFirewallSummary> {
                 const auto guests = co_await list_guests(cluster);
                 co_return co_await summarize_node(cluster, at.remote, at.node, guests);
               }>;

}  // namespace api

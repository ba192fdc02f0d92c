// Which firewalls of the fleet are on, and how many rules they have. Whatever can't be read has no status, and takes
// nothing from the others.
#include "server/api/remote_method.hpp"
#include "server/api/vxq/vxq.hpp"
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

// `all` includes the rules that are switched off, so `active` is never greater.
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

// A guest that can't be read keeps its place in the list with an unset status, so it can be told
// from one whose firewall is off.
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

// Nothing where it can't be read.
template <class T>
Async<std::optional<T>> read(Async<T> answer, bool& is_silent) {
  // Failures end here, so one unreadable place can't abort the summary around it. The flag is only
  // ever raised, never cleared: two reads can share it, and it then tells whether either of them
  // met silence.
  try {
    co_return co_await std::move(answer);
  } catch (const std::exception&) {
    is_silent = is_silent || server::is_silence(std::current_exception());
    co_return std::nullopt;
  }
}

// Of one place after the other. When two in a row are silent, the rest isn't asked: a node may have a thousand guests.
class Summaries {
 public:
  // Awaits the options, then the rules, and needs both for a status. `is_on_by_default` decides
  // where the options don't say whether the firewall is enabled.
  template <class Options>
  Async<Status> next(Async<Options> options, Async<std::vector<vxq::ListFirewallRules>> rules, bool is_on_by_default) {
    // Once the count is 2 it stays there, as this return comes before the reset below. Silent,
    // answered, silent, silent counts 1, 0, 1, 2, and from then on nothing is awaited.
    if (silent_ == 2) co_return std::nullopt;
    bool is_silent = false;
    const auto found = co_await read(std::move(options), is_silent);
    const auto list = co_await read(std::move(rules), is_silent);
    // An error that is not silence resets the count as well: the place did respond, so the next
    // one is worth asking, though this one gets no status.
    silent_ = is_silent ? silent_ + 1 : 0;
    if (!found || !list) co_return std::nullopt;
    // An optional, to compare like with like: a rule without `enable` doesn't count as active.
    // Three rules with 1, 0 and no value give `all` 3 and `active` 1.
    const std::optional<std::int64_t> on = 1;
    co_return FirewallSummary{
        .enabled = found->enable ? *found->enable != 0 : is_on_by_default,
        .all = list->size(),
        .active = static_cast<std::uint64_t>(std::ranges::count(*list, on, &vxq::ListFirewallRules::enable))};
  }

 private:
  int silent_ = 0;  // in a row
};

// The kind "vm" is expected to bring containers as well as machines; summarize_node tells them
// apart by `type`.
Async<std::vector<ClusterResource>> list_guests(const VxqClient& cluster) {
  return cluster(vxq::list_cluster_resources, vxq::ClusterResourceKind("vm"));
}

// `guests` are those of the whole cluster.
Async<NodeFirewallSummary> summarize_node(VxqClient cluster, std::string node,
                                          const std::vector<ClusterResource>& guests) {
  // One count of silence for the node and its guests together. If the node and its first guest are
  // silent, the other guests are still listed, but without being asked. `guests` is a reference
  // used across awaits, so the caller must keep the list alive until this has finished.
  Summaries summaries;
  NodeFirewallSummary summary{.node = node};
  // A node's firewall counts as on unless its options say otherwise; for the guests below and for
  // the cluster it is the other way round.
  summary.status = co_await summaries.next(cluster(vxq::get_node_firewall_options, node),
                                           cluster(vxq::list_node_firewall_rules, node), true);
  for (const ClusterResource& guest : guests) {
    const bool is_machine = guest.type == "qemu";
    // The list covers the whole cluster, so guests of other nodes are passed over, as are entries
    // without a vmid, which couldn't be asked about.
    if (guest.node != node || !guest.vmid || !(is_machine || guest.type == "lxc")) continue;
    const auto& options = is_machine ? vxq::get_qemu_firewall_options : vxq::get_lxc_firewall_options;
    const auto& rules = is_machine ? vxq::list_qemu_firewall_rules : vxq::list_lxc_firewall_rules;
    summary.guests.push_back({.vmid = *guest.vmid,
                              .name = guest.name.value_or(""),
                              .status = co_await summaries.next(cluster(options, node, *guest.vmid),
                                                                cluster(rules, node, *guest.vmid), false),
                              .kind = is_machine ? GuestKind::qemu : GuestKind::lxc});
  }
  co_return summary;
}

Async<RemoteFirewallSummary> summarize_remote(std::string id, VxqClient cluster) {
  RemoteFirewallSummary summary{.remote = std::move(id)};
  bool is_silent = false;
  // This list serves all nodes, which saves fetching it once for each. If it can't be read, the
  // cluster's own status isn't asked for either, but the nodes still are, each then shown without
  // guests.
  const auto guests = co_await read(list_guests(cluster), is_silent);
  if (guests)
    summary.status = co_await Summaries().next(cluster(vxq::get_cluster_firewall_options),
                                               cluster(vxq::list_cluster_firewall_rules), false);
  const auto nodes = co_await read(server::list_cluster_nodes(cluster), is_silent);
  // Without the nodes only the name is reported, and a cluster status read above is dropped.
  if (!nodes) co_return RemoteFirewallSummary{.remote = summary.remote};

  const std::vector<ClusterResource> known = guests.value_or(std::vector<ClusterResource>());
  // The captured references are to locals of this coroutine, which stay alive because on_all is
  // awaited before it returns.
  auto summarize = [&](const std::string& node) { return summarize_node(cluster, node, known); };
  for (auto& node : co_await async::on_all(*nodes, summarize)) summary.nodes.push_back(std::move(node.value()));
  co_return summary;
}

// A cluster is asked twice about each of its guests, which may take a minute: whoever asks `question` meanwhile shares
// what it answers. Whoever has changed something sees it.
Async<std::vector<RemoteFirewallSummary>> summarize_all(std::vector<Remote> clusters, server::Patience patience,
                                                        std::string question) {
  // The client is made with the caller's `patience`, but the answer is shared by `question`.
  // Callers with a different patience therefore need a different text, as the two below have.
  // Passing `last_change` is what keeps an answer from before a change from being reused after it.
  const auto summarize = [&](const Remote& remote) {
    const auto contact = server::Contact::with(remote);
    return contact->questions.get(summarize_remote(remote.id, VxqClient(patience.connect(remote))), question,
                                  contact->health->last_change);
  };
  std::vector<RemoteFirewallSummary> all;
  // The summary is copied, not moved, since others who asked the same question may hold it too. A
  // remote that failed still gets an entry with its name, so the result shows which ones gave
  // nothing.
  for (auto& [cluster, summary] : co_await server::ask_all(std::move(clusters), summarize))
    all.push_back(summary ? **summary : RemoteFirewallSummary{.remote = cluster.id});
  co_return all;
}

Async<std::vector<RemoteFirewallSummary>> get_all(NoParameters, RpcEnvironment env) {
  // Scope and remotes are worked out through async::blocking, with a copy of `env`, before any
  // cluster is contacted.
  auto clusters = co_await async::blocking(
      [env] { return server::visible_remotes(server::Scope(env, {}), {.type = zek::RemoteType::vxq}); });
  co_return co_await summarize_all(std::move(clusters), server::Patience(), "firewalls of all");
}

Async<RemoteFirewallSummary> get_of_remote(InRemote at, RpcEnvironment) {
  const Remote remote = server::configured_remote(at.remote, zek::RemoteType::vxq);
  // front() relies on summarize_all adding an entry even for a remote that failed; an unreachable
  // cluster is thus answered with an empty summary, not an error.
  co_return (co_await summarize_all({remote}, server::Patience::with_one(), "firewalls")).front();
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
               [](const VxqClient&, InNode at) -> Async<NodeFirewallSummary> {
                 const Remote remote = server::configured_remote(at.remote, zek::RemoteType::vxq);
                 const VxqClient cluster(server::Patience::with_one().connect(remote));
                 // Not guarded by read(), unlike in summarize_remote: if the guests can't be
                 // listed, the request fails instead of showing a node without guests. The answer
                 // isn't shared through `questions` either, so each request asks the cluster anew.
                 const auto guests = co_await list_guests(cluster);
                 co_return co_await summarize_node(cluster, at.node, guests);
               }>;

}  // namespace api

// The Ceph clusters behind the hypervisor clusters. They are only looked at, each through a remote that it runs on.
//
// Whoever may see anything of such a remote sees the Ceph cluster, with all of its members.
#include <cmath>

#include "access-control/user_info.hpp"
#include "logging/log.hpp"
#include "server/api/ceph/ceph.hpp"
#include "server/remotes/ceph/status.hpp"
#include "vxq-client/ceph.hpp"

using namespace router;
using namespace schema;
using namespace server::ceph;

namespace api {
namespace {

using zek_config::CephCluster, zek_config::CephClusterState;

// In seconds, thus eleven minutes. list_entry leaves the status columns unset if the cache holds
// nothing recent enough.
constexpr std::int64_t kListedStatusAge = 660;  // every detection renews what is known, so that the list asks nobody

// Base of the parameters of whatever is asked about one cluster. The member has the name that the
// router at the end gives to the matched path segment.
struct AtCluster {
  std::string cluster;

  static constexpr auto fields() { return Fields{field<&AtCluster::cluster>(CephCluster::kId)}; }
};

struct GetStatus : AtCluster {
  // Unset means 30 seconds, which get_status fills in.
  std::optional<std::uint64_t> max_age;

  static constexpr auto fields() {
    return Fields{AtCluster::fields(),
                  field<&GetStatus::max_age>("Serve a cached status if it is younger than this many seconds.",
                                             IntegerSchema{.minimum = 0})};
  }
};

// A row of the list. list_entry fills it in two steps: what the registration tells is there for
// each cluster, while the overview and the optional columns at the end need a cached status.
struct CephClusterListEntry : CephOverview {
  std::string cluster, display_name;
  CephClusterState state;
  std::uint64_t member_count;
  std::optional<std::string> remote, node;  // those of the first member

  // Of a cluster whose status is known.
  std::optional<bool> recovering, degraded, nearfull;
  std::optional<std::uint64_t> problem_count;

  static constexpr auto fields() {
    using Entry = CephClusterListEntry;
    return Fields{CephOverview::fields(),
                  field<&Entry::cluster>(CephCluster::kId),
                  field<&Entry::display_name>("Name of the cluster."),
                  field<&Entry::state>("What the latest detection found."),
                  field<&Entry::member_count>("Number of registered members."),
                  field<&Entry::remote>("A remote that the cluster runs on."),
                  field<&Entry::node>("A node of that remote."),
                  field<&Entry::recovering>("Whether recovery or backfill is in progress."),
                  field<&Entry::degraded>("Whether objects are degraded."),
                  field<&Entry::nearfull>("Whether a health check tells of something that is full, or nearly."),
                  field<&Entry::problem_count>("Number of active health checks.")};
  }
};

// One member on a remote that the caller may audit is enough to see the whole cluster. Members
// without a remote don't count, so a cluster that has only such members, or none, is seen by
// nobody.
bool may_see(const RpcEnvironment& env, const std::vector<CephMember>& members) {
  const auto users = access_control::CachedUserInfo::load();
  const identity::Authid caller = access_control::caller_of(env);
  return std::ranges::any_of(members, [&](const CephMember& member) {
    // This has to come first, as the next operand dereferences the remote.
    return member.has_remote() &&
           users->any_privs_below(caller, std::array<std::string_view, 2>{"resource", *member.remote},
                                  access_control::kResourceAudit);
  });
}

// The access check of the methods for a single cluster. They are declared open to anybody, so each
// has to come through here before it asks a remote. An unknown cluster gives 404, one without an
// auditable member 403. The members are returned as a copy that doesn't depend on the cached
// registry.
std::vector<CephMember> find_members(const AtCluster& at, const RpcEnvironment& env) {
  const auto known = zek_config::cached_ceph_clusters();
  if (!known->clusters.contains(at.cluster)) throw Error::http(404, "no such ceph cluster {}", at.cluster);
  auto members = known->members_of_cluster(at.cluster);
  if (!may_see(env, members)) throw Error::http(403, "no access to ceph cluster {}", at.cluster);
  return members;
}

void add_status(CephClusterListEntry& entry, const CephStatusSummary& status) {
  // Assigns the base part alone, so that the id, name, state and members that list_entry has set
  // stay as they are.
  static_cast<CephOverview&>(entry) = status;
  // Misplaced objects count even when no recovery rate is known: a ratio of 0.02 is enough, while
  // an unset one counts as 0.
  entry.recovering = status.recovery_bytes_sec || status.misplaced_ratio.value_or(0) > 0;
  entry.degraded = status.degraded_ratio.value_or(0) > 0;
  // Matches any code with this text in it, such as OSD_NEARFULL or POOL_FULL.
  entry.nearfull = std::ranges::any_of(status.checks, [](const auto& check) { return check.code.contains("FULL"); });
  entry.problem_count = status.checks.size();
}

CephClusterListEntry list_entry(const CephCluster& cluster, const std::vector<CephMember>& members) {
  // A cluster without a name of its own is shown by the first eight characters of its id:
  // 0123456789ab becomes ceph-01234567. A state that isn't recorded counts as detected.
  CephClusterListEntry entry{.cluster = cluster.id,
                             .display_name = cluster.display_name.value_or("ceph-" + cluster.id.substr(0, 8)),
                             .state = cluster.state.value_or(CephClusterState::detected),
                             .member_count = members.size()};
  // The first member may have no remote, so the first one that has is taken. If there is none,
  // remote and node both stay unset.
  const auto named = std::ranges::find_if(members, [](const CephMember& member) { return member.remote.has_value(); });
  if (named != members.end()) {
    entry.remote = named->remote;
    entry.node = named->node;
  }
  // A status that can't be read or summarized costs this row its status columns, not the caller
  // the list. The summary is complete before add_status begins, so such an error leaves no
  // half-filled columns.
  try {
    if (const auto status = read_cached_ceph_status(cluster.id, kListedStatusAge))
      add_status(entry, summarize_ceph_status(cluster.id, *status));
  } catch (const Error& error) {
    logging::warn("ceph cluster {}: {}", cluster.id, error.message());
  }
  return entry;
}

// Clusters that the caller may not see are left out without an error, so the list may well be
// empty.
std::vector<CephClusterListEntry> list_clusters(NoParameters, RpcEnvironment env) {
  const auto known = zek_config::cached_ceph_clusters();
  std::vector<CephClusterListEntry> list;
  for (const auto& [id, cluster] : known->clusters)
    if (const auto members = known->members_of_cluster(id); may_see(env, members))
      list.push_back(list_entry(cluster, members));
  return list;
}

// find_members is evaluated as an argument, so a missing cluster or missing access throws before
// anything is fetched.
Async<JsonValue> get_status(GetStatus at, RpcEnvironment env) {
  return fetch_ceph_status_cached(at.cluster, find_members(at, env),
                                  static_cast<std::int64_t>(at.max_age.value_or(30)));
}

// Keeps the highest usage seen so far. The pools report fractions and the summary holds percent:
// 0.42 becomes 42.
void add_fullest_pool(CephStatusSummary& summary, const std::vector<vxq::CephPool>& pools) {
  for (const vxq::CephPool& pool : pools) {
    // NaN must not get past this line. Each comparison with it is false, so it would be taken as
    // the fullest, and then every later pool would replace it in turn.
    if (!pool.percent_used || !std::isfinite(*pool.percent_used)) continue;
    const double used = *pool.percent_used * 100;
    // For the first pool value_or compares the value with itself, so it is taken. Of pools that
    // are equally full the last one wins.
    if (used < summary.fullest_pool_used.value_or(used)) continue;
    summary.fullest_pool = pool.pool_name;
    summary.fullest_pool_used = used;
  }
}

// Monitors that tell no version are passed over, and if none tells one the summary stays as it
// was. The set drops duplicates and sorts as text: 18.2.1, 18.2.4 and 18.2.4 give version 18.2.4,
// marked as mixed.
void add_version(CephStatusSummary& summary, const std::vector<vxq::CephMon>& mons) {
  std::set<std::string> versions;
  for (const vxq::CephMon& mon : mons)
    if (mon.ceph_version_short) versions.insert(*mon.ceph_version_short);
  if (versions.empty()) return;
  summary.version = *versions.rbegin();
  if (versions.size() > 1) summary.version_mixed = true;
}

// On the member's node, where the call names one.
template <const auto& Call>
constexpr auto kOnMember = [](const vxq::VxqClient& remote, const CephMember& member) {
  // Decided at compile time for each call: one that the client accepts without further arguments
  // is made as it is, any other gets the node as well. Only the latter fails for a member without
  // a node.
  if constexpr (requires { remote(Call); }) {
    return remote(Call);
  } else {
    if (!member.node) throw Error("vxq ceph member has no node");
    return remote(Call, *member.node);
  }
};

// What the status doesn't tell. The summary is good without it.
Async<void> enrich_summary(CephStatusSummary& summary, const std::vector<CephMember>& members) {
  // This asks nobody and comes first, so the members are in the summary even if both lookups fail.
  for (const CephMember& member : members)
    summary.members.push_back({member.kind, member.remote, member.node, member.site});
  // Each lookup has its own try block, so that a failure to list the pools doesn't cost the
  // version as well.
  try {
    add_fullest_pool(summary, co_await ask_members(members, kOnMember<vxq::list_ceph_pools>));
  } catch (const Error& error) {
    logging::warn("ceph cluster {}: fullest-pool lookup failed: {}", summary.fsid, error.message());
  }
  try {
    add_version(summary, co_await ask_members(members, kOnMember<vxq::list_ceph_mons>));
  } catch (const Error& error) {
    logging::warn("ceph cluster {}: version lookup failed: {}", summary.fsid, error.message());
  }
}

// The maximum age concerns the status only. The members are looked up here, before the first wait,
// because the enrichment needs them too.
Async<CephStatusSummary> get_summary(GetStatus at, RpcEnvironment env) {
  const auto members = find_members(at, env);
  auto summary = summarize_ceph_status(at.cluster, co_await get_status(at, env));
  co_await enrich_summary(summary, members);
  co_return summary;
}

// Asks the members for one thing and passes the answer on unchanged. The return type is taken from
// ask_members, as it differs with the call.
template <const auto& Call, Literal Failure>
auto ask(AtCluster at, RpcEnvironment env) -> decltype(ask_members(find_members(at, env), kOnMember<Call>)) {
  // Outside the try block, so that the 404 and 403 errors reach the caller without the failure
  // text around them.
  const auto members = find_members(at, env);
  try {
    co_return co_await ask_members(members, kOnMember<Call>);
  } catch (const Error& error) {
    throw with_context(fmt::format("ceph cluster {}: {}: {}", at.cluster, Failure.view(), error.message()));
  }
}

// Open to anybody only because ask checks the access through find_members. As a variable template,
// each route gets a method object of its own whose address the router can hold.
template <Literal Description, const auto& Call, Literal Failure>
constexpr ApiMethod kAsk = api_method<ask<Call, Failure>>({.description = Description.view(), .access = &anybody});
template <Literal Description, const auto& Call, Literal Failure>
constexpr Router ceph_get{.get = &kAsk<Description, Call, Failure>};

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_clusters>({.description = "List registered Ceph clusters, filtered to those the caller can audit.",
                               .access = &anybody,
                               .access_description = "Returns only clusters with at least one auditable VXQ member."});
static constexpr ApiMethod kStatus =
    api_method<get_status>({.description = "The cluster's raw status.\n\nIt is served from the cache if it is younger "
                                           "than `max-age` seconds, else fetched and cached.",
                            .access = &anybody});
static constexpr ApiMethod kSummary = api_method<get_summary>(
    {.description = "Summary of the cluster's state.\n\nIt is computed from the status, which may come from the cache. "
                    "The fullest pool and the version are asked for each time, and left out where that fails.",
     .access = &anybody});

// Seven of the branches are plain questions to a member and need only a description, a call and a
// failure text. The status and the summary have methods of their own, as they use the cache.
static constexpr auto kBranches = branches({
    {"flags", &ceph_get<"Cluster-wide Ceph flags.", vxq::list_ceph_flags, "failed to read flags">},
    {"fs", &ceph_get<"List the cluster's CephFS file systems.", vxq::list_ceph_fs, "failed to list file systems">},
    {"mds", &ceph_get<"List the cluster's Ceph metadata servers (MDS).", vxq::list_ceph_mds,
                      "failed to list metadata servers">},
    {"mgr", &ceph_get<"List the cluster's Ceph managers.", vxq::list_ceph_mgrs, "failed to list managers">},
    {"mon", &ceph_get<"List the cluster's Ceph monitors.", vxq::list_ceph_mons, "failed to list monitors">},
    {"osd-tree", &ceph_get<"The cluster's OSD (CRUSH) tree.", vxq::list_ceph_osds, "failed to read OSD tree">},
    {"pools", &ceph_get<"List the cluster's Ceph pools.", vxq::list_ceph_pools, "failed to list pools">},
    {"status", &on_get<kStatus>},
    {"summary", &on_get<kSummary>},
});

constinit const Router ceph_clusters{.get = &kList, .match_all = {"cluster", &index_of<kBranches>}};

}  // namespace api

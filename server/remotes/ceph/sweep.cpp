/*
 * Asks hypervisor clusters which Ceph cluster they run and writes the answers into the stored list
 * of clusters and members. Each answer becomes a CephProbe; learn() then merges the probes into
 * the list within one edit, judges the clusters that weren't found if every remote was asked, and
 * caches the statuses. The merge has to come before the sweep and the caching, since it turns
 * claims that it rejects from found into no_ceph, and both go by that outcome. Work on files runs
 * in async::blocking, or in functions that block their caller.
 */
#include "server/remotes/ceph/sweep.hpp"

#include "client/client_error.hpp"
#include "json/view.hpp"
#include "logging/log.hpp"
#include "schema/verify.hpp"
#include "server/remotes/ceph/status.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/patience.hpp"
#include "sys/time.hpp"
#include "vxq-client/ceph.hpp"

namespace server::ceph {
namespace {

using zek_config::CephCluster, zek_config::CephClustersConfig, zek_config::CephClusterState, zek_config::CephMember,
    zek_config::CephMemberKind, zek_config::Remote;

// As Ceph makes them. All are equally long, or a remote could find one whose members take the id of a cluster that is
// yet to come.
constexpr schema::StringSchema kFsid{.min_length = 36, .max_length = 36, .format = &schema::identifier_pattern};

// A remote that refuses the question has no Ceph; one that doesn't answer it properly may have.
bool is_refusal(const std::exception_ptr& error) {
  const auto* found = find_error<client::ClientError>(error);
  return found && found->kind == client::ClientError::Api;
}

// What a remote says becomes ids of sections and names of files, so it must look like what it should be.
Async<CephProbe> probe(Remote remote, Patience patience) {
  // The outcome starts as failed, so every early return that doesn't set another one means "can't
  // tell". The sweep then calls a cluster unreachable and not gone.
  CephProbe probe{.remote = remote.id};
  try {
    const vxq::VxqClient cluster(patience.connect(remote));
    probe.status = co_await cluster(vxq::get_ceph_cluster_status);
  } catch (const std::exception&) {
    if (is_refusal(std::current_exception())) probe.outcome = CephProbe::no_ceph;
    co_return probe;
  }
  const auto fsid = json::View(probe.status)["fsid"].text();
  if (!fsid) {
    probe.outcome = CephProbe::no_ceph;
    co_return probe;
  }
  // An id of the wrong form leaves the outcome at failed, unlike a missing one: something answered
  // there, but it proves neither that a cluster exists nor that it is gone.
  if (!schema::fits(kFsid, *fsid)) {
    logging::warn("remote {} reports a ceph cluster with an invalid id", remote.id);
    co_return probe;
  }
  // Entries that aren't strings are skipped. Whether a name is fit for an id is checked later, in
  // add_member().
  for (const JsonValue& name : json::View(probe.status)["quorum_names"].elements())
    if (name.is_string()) probe.quorum_nodes.push_back(name);
  probe.outcome = CephProbe::found;
  probe.fsid = *fsid;
  co_return probe;
}

// In the order of the remotes.
Async<std::vector<CephProbe>> probe_remotes(std::vector<Remote> remotes) {
  const auto patience = Patience::of_job();
  std::vector<CephProbe> probes;
  for (auto& probe : co_await async::on_all(remotes, [&](const Remote& remote) { return probe(remote, patience); }))
    probes.push_back(std::move(probe.value()));
  co_return probes;
}

// Whether another remote that is configured leads to this cluster, and the one that was asked doesn't.
bool belongs_to_another(const CephClustersConfig& known, const CephProbe& probe, const auto& is_configured) {
  bool has_other = false;
  for (const auto& [_, member] : known.members) {
    if (member.cluster != probe.fsid || !member.has_remote()) continue;
    if (member.remote == probe.remote) return false;
    // No early return here, as a later member may still name the asking remote. With a cluster
    // known through A and B, a probe of B gives false and one of C true; once neither A nor B is
    // configured, C gets false and may take over.
    has_other = has_other || is_configured(*member.remote);
  }
  return has_other;
}

// One section of the file may have the id: no remote can take away what another one told, unless that is gone.
void add_member(CephClustersConfig& known, const CephProbe& probe, const std::string& node, const auto& is_configured) {
  const std::string id = fmt::format("{}-{}", probe.fsid, node);
  if (const auto member = known.members.find(id); member != known.members.end()) {
    // The existing member changes hands only if its remote is no longer configured. A member that
    // has no remote stays as it is.
    if (member->second.has_remote() && !is_configured(*member->second.remote)) member->second.remote = probe.remote;
    return;
  }
  if (!schema::fits(CephMember::kId, id) || known.clusters.contains(id))
    return logging::warn("remote {} reports a member of ceph cluster {} with an invalid name", probe.remote,
                         probe.fsid);
  known.members[id] = {
      .id = id, .cluster = probe.fsid, .kind = CephMemberKind::vxq, .remote = probe.remote, .node = node};
}

// Members whose node the Ceph cluster no longer has lead nowhere.
void drop_retired_members(CephClustersConfig& known, const CephProbe& probe) {
  // Taken from the monitor map and not from the quorum: a monitor that is merely down is still in
  // the map, so its member survives.
  std::set<std::string> monitors;
  for (const JsonValue& monitor : json::View(probe.status)["monmap"]["mons"].elements())
    if (auto name = json::View(monitor)["name"].text()) monitors.insert(std::move(*name));
  std::erase_if(known.members, [&](const auto& each) {
    const auto& [id, member] = each;
    // An empty list proves nothing and removes nothing. The comparison of ids limits this to
    // members named the way add_member() names them; one with another id stays, even if its node
    // is gone.
    return !monitors.empty() && member.remote == probe.remote && member.node && !monitors.contains(*member.node) &&
           id == fmt::format("{}-{}", probe.fsid, *member.node);
  });
}

// How many members a remote may still add to the cluster that it reports. All are kept for good. Real remotes have one
// cluster at a time, and a handful of members.
std::size_t room_for_members(const CephClustersConfig& known, const CephProbe& probe) {
  constexpr std::size_t kMostClusters = 10, kMostMembers = 100;
  // The reported cluster counts from the start, whether or not it has members yet. A remote with
  // members in 10 other clusters thus reaches 11 and gets no room.
  std::set<std::string_view> clusters{probe.fsid};
  std::size_t members = 0;
  for (const auto& [_, member] : known.members) {
    if (member.remote != probe.remote) continue;
    clusters.insert(member.cluster);
    ++members;
  }
  // With 97 members there is room for 3. The min() keeps the unsigned subtraction from wrapping
  // around when there are more than 100.
  return clusters.size() > kMostClusters ? 0 : kMostMembers - std::min(members, kMostMembers);
}

bool has_members(const CephClustersConfig& known, const std::string& cluster) {
  return std::ranges::any_of(known.members, [&](const auto& member) { return member.second.cluster == cluster; });
}

// Takes in what these remotes have said. One of them may have been removed meanwhile.
void learn(const std::vector<Remote>& remotes, std::vector<CephProbe> probes, bool all_were_asked) {
  // Every probe must stem from an entry of `remotes`, because the result of the search is
  // dereferenced unchecked.
  std::erase_if(probes, [&](const CephProbe& probe) {
    return !is_still_configured(*std::ranges::find(remotes, probe.remote, &Remote::id));
  });
  const auto configured = zek_config::cached_remotes_config();
  zek_config::edit_ceph_clusters([&](CephClustersConfig& known) {
    merge_detected_ceph_clusters(known, probes, [&](const std::string& id) { return configured->find(id) != nullptr; });
    // After asking a single remote there is no sweep: a cluster reached through A and B would
    // count as gone just because A no longer has it, with B never asked.
    if (all_were_asked) sweep_ceph_clusters(known, probes, sys::epoch_i64());
  });
  for (const CephProbe& probe : probes) {
    if (probe.outcome != CephProbe::found) continue;
    try {
      // A status that can't be cached is only logged, so that the others still get their turn; the
      // list itself is already saved.
      cache_ceph_status(probe.fsid, probe.status);
    } catch (const Error& error) {
      logging::warn("failed to cache ceph status for {}: {}", probe.fsid, error.message());
    }
  }
}

}  // namespace

void merge_detected_ceph_clusters(CephClustersConfig& known, std::vector<CephProbe>& probes,
                                  const std::function<bool(const std::string& remote)>& is_configured) {
  // Order matters: if A and B both report a new cluster, A comes first and adds its members, and B
  // then finds that it belongs to another one.
  for (CephProbe& probe : probes) {
    if (probe.outcome != CephProbe::found) continue;
    if (belongs_to_another(known, probe, is_configured)) {
      logging::debug("remote {} reports ceph cluster {}, which belongs to another one", probe.remote, probe.fsid);
      probe.outcome = CephProbe::no_ceph;
      continue;
    }
    // Clusters and members share one space of ids, so an fsid that a member already uses can't
    // become a cluster.
    if (known.members.contains(probe.fsid)) continue;
    const auto before = known.clusters.find(probe.fsid);
    if (before != known.clusters.end() && before->second.forgotten) continue;
    // Comes before the count, so that retired members free their room for new ones.
    drop_retired_members(known, probe);
    const std::size_t room = room_for_members(known, probe);
    if (probe.quorum_nodes.size() > room)
      logging::warn("remote {} reports more ceph clusters or members than any has: only some are kept", probe.remote);
    for (const std::string& node : probe.quorum_nodes | std::views::take(room))
      add_member(known, probe, node, is_configured);
    // Happens when the quorum is empty, no room is left or all names are invalid. No entry is made
    // then, and the status isn't cached.
    if (!has_members(known, probe.fsid)) {
      probe.outcome = CephProbe::no_ceph;
      continue;
    }
    // An entry that exists keeps its other fields; only the state and the time since when it was
    // missing are set anew.
    CephCluster& cluster = known.clusters.try_emplace(probe.fsid, CephCluster{.id = probe.fsid}).first->second;
    cluster.state = CephClusterState::detected;
    cluster.last_seen_missing.reset();
  }
}

void sweep_ceph_clusters(CephClustersConfig& known, const std::vector<CephProbe>& probes, std::int64_t now) {
  std::set<std::string_view> found;
  // The keys are views into `probes`, which must stay unchanged while these maps are in use.
  std::map<std::string_view, CephProbe::Outcome> outcomes;  // by remote
  for (const CephProbe& probe : probes) {
    outcomes[probe.remote] = probe.outcome;
    if (probe.outcome == CephProbe::found) found.insert(probe.fsid);
  }
  std::map<std::string_view, CephClusterState> verdicts;  // by cluster; one remote that failed is enough
  for (const auto& [_, member] : known.members) {
    const auto outcome = member.has_remote() ? outcomes.find(*member.remote) : outcomes.end();
    // A member without a remote, or whose remote wasn't asked, has no say. A cluster with only
    // such members gets no verdict and keeps its state.
    if (outcome == outcomes.end()) continue;
    // Starts at gone and can only move to unreachable. If A says no_ceph and B failed, the result
    // is unreachable; if both say no_ceph, or have found a different cluster, it stays gone.
    auto& verdict = verdicts.try_emplace(member.cluster, CephClusterState::gone).first->second;
    if (outcome->second == CephProbe::failed) verdict = CephClusterState::unreachable;
  }
  for (auto& [id, cluster] : known.clusters) {
    const auto verdict = verdicts.find(id);
    if (verdict == verdicts.end() || found.contains(id) || cluster.forgotten) continue;
    cluster.state = verdict->second;
    // Keeps the first time: gone at 1000 and again at 1600 leaves 1000. Only a new detection
    // clears it.
    if (cluster.state == CephClusterState::gone && !cluster.last_seen_missing) cluster.last_seen_missing = now;
  }
}

Async<void> detect_ceph_clusters() {
  const auto remotes = co_await async::blocking([] { return zek_config::configured_remotes(zek::RemoteType::vxq); });
  auto probes = co_await probe_remotes(remotes);
  co_await async::blocking([=, probes = std::move(probes)]() mutable { learn(remotes, std::move(probes), true); });
}

Async<void> detect_ceph_of_new_remote(std::string id) {
  try {
    const auto configured = zek_config::cached_remotes_config();
    // Points into `configured`, which has to stay alive across the co_await below.
    const Remote* remote = configured->find(id);
    if (!remote) co_return;
    std::vector<CephProbe> probes;
    probes.push_back(co_await probe(*remote, Patience::of_job()));
    co_await async::blocking([remotes = std::vector{*remote}, probes = std::move(probes)]() mutable {
      learn(remotes, std::move(probes), false);
    });
  } catch (const Error& error) {
    logging::error("ceph auto-detection after adding remote {} failed: {}", id, error.message());
  }
}

void remove_remote_from_ceph_registry(const std::string& id) {
  zek_config::edit_ceph_clusters([&](CephClustersConfig& known) {
    std::erase_if(known.members,
                  [&](const auto& member) { return member.second.has_remote() && member.second.remote == id; });
    // Evaluated after the members were erased, so it sees only the ways that are left. A member
    // without a remote still keeps its cluster.
    const auto is_lost = [&](const auto& cluster) { return !has_members(known, cluster.first); };
    for (const auto& cluster : known.clusters | std::views::filter(is_lost)) forget_ceph_status(cluster.first);
    // This drops the forgotten mark too: if another remote reports the cluster later, it is added
    // like a new one.
    std::erase_if(known.clusters, is_lost);
  });
}

}  // namespace server::ceph

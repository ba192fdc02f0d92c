/*
 * Tests how reports of remotes become the registry of Ceph clusters, how the registry file is
 * edited, and how a raw status becomes a summary. The registry tests feed invented probes to
 * merge_detected_ceph_clusters and, where time matters, to sweep_ceph_clusters after it. The
 * registry carries over from one step to the next there, so the order of the steps is part of the
 * test.
 */
#include <fstream>
#include <gtest/gtest.h>

#include "json/reader.hpp"
#include "server/remotes/ceph/status.hpp"
#include "server/remotes/ceph/sweep.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"

namespace server::ceph {
namespace {

using enum CephProbe::Outcome;
using zek_config::CephClustersConfig;

// "fsid-aaaa detected a@r1 b@r2"
std::string show(const CephClustersConfig& known) {
  std::string text;
  for (const auto& [id, cluster] : known.clusters) {
    text += fmt::format("{}{} {}", text.empty() ? "" : "; ", id, schema::name_of(cluster.state.value()));
    // The time is the one given to the sweep that first missed the cluster.
    if (cluster.last_seen_missing) text += fmt::format(" since {}", *cluster.last_seen_missing);
    for (const auto& member : known.members_of_cluster(id)) text += fmt::format(" {}@{}", *member.node, *member.remote);
  }
  return text;
}

// Limits must hold for one big report as well as for many small ones, since a remote can say what
// it likes.
TEST(Ceph, RemotesAddOnlySoManyClustersAndMembers) {
  std::vector<std::string> invented;
  for (int i = 0; i < 1000; ++i) invented.push_back(fmt::format("n{}", i));
  CephClustersConfig known;
  for (const char* cluster : {"fsid-aaaa", "fsid-bbbb"}) {
    std::vector<CephProbe> probes{{"r1", found, cluster, invented}, {"r2", found, cluster, {"x"}}};
    merge_detected_ceph_clusters(known, probes, [](const std::string&) { return true; });
  }
  // r1 offers 1000 names for each of two clusters and r2 one name for each, yet 101 members remain
  // in all.
  EXPECT_EQ(known.members.size(), 101);  // the first cluster is r1's alone

  // One new cluster for each call: the limit has to count what is already in the registry, not
  // what a single call brings.
  for (int i = 0; i < 100; ++i) {
    std::vector<CephProbe> probes{{"r3", found, fmt::format("fsid-{:04}", i), {"x"}}};
    merge_detected_ceph_clusters(known, probes, [](const std::string&) { return true; });
    // The merge changes the probes it is given: from the eleventh cluster on, the outcome found
    // turns into no_ceph.
    EXPECT_EQ(probes[0].outcome, i < 10 ? found : no_ceph);  // its status isn't kept either
  }
  // The two from above and the first ten of r3.
  EXPECT_EQ(known.clusters.size(), 12);
}

// Each pass builds on the registry that the pass before it left. In pass 1 a cluster reported
// without nodes isn't recorded, and it appears in pass 2 with its first node. In the last pass
// w@r2 goes, as neither the nodes nor the monitors of r2's report name it, while y@r1 and z@r1
// stay because their remote isn't there to report; v, which is named by the monitors alone, isn't
// added.
TEST(Ceph, ClustersFollowWhatRemotesReport) {
  const std::string a = "fsid-aaaa", b = "fsid-bbbb";
  struct Pass {
    std::string_view what;
    std::vector<CephProbe> probes;
    // `removed` is the one remote that the callback below denies in this pass.
    std::string_view known, removed = {};
  } passes[] = {
      {"nothing yet", {{"r0", no_ceph}, {"r9", failed}}, ""},
      {"the first remote that reports a cluster has it",
       {{"r1", found, a, {"x", "y"}}, {"r2", found, a, {"x", "y", "w"}}, {"r3", found, b, {}}},
       "fsid-aaaa detected x@r1 y@r1"},
      {"another one can't even say that it is still there",
       {{"r1", no_ceph}, {"r2", found, a, {"x", "w"}}, {"r3", found, b, {"x"}}},
       "fsid-aaaa gone since 2 x@r1 y@r1; fsid-bbbb detected x@r3"},
      {"its nodes come and stay",
       {{"r1", found, a, {"z"}}, {"r3", found, b, {"x"}}},
       "fsid-aaaa detected x@r1 y@r1 z@r1; fsid-bbbb detected x@r3"},
      {"its remote fails",
       {{"r1", failed}, {"r2", no_ceph}, {"r3", found, b, {"x"}}},
       "fsid-aaaa unreachable x@r1 y@r1 z@r1; fsid-bbbb detected x@r3"},
      {"its remote knows nothing of it",
       {{"r1", no_ceph}, {"r3", found, "fsid-cccc", {}}},
       "fsid-aaaa gone since 5 x@r1 y@r1 z@r1; fsid-bbbb gone since 5 x@r3"},
      {"the first time counts; nobody was asked about the second",
       {{"r1", failed}},
       "fsid-aaaa unreachable since 5 x@r1 y@r1 z@r1; fsid-bbbb gone since 5 x@r3"},
      {"ids that belong to others, or can't be ids",
       {{"r8", found, "fsid", {"bbbb"}}, {"r8", found, "fsid-aaaa-x", {"n"}}, {"r1", found, a, {"no name", "../x"}}},
       "fsid-aaaa detected x@r1 y@r1 z@r1; fsid-bbbb gone since 5 x@r3"},
      {"a remote that is gone leaves its cluster to others",
       {{"r2", found, a, {"w", "x"}}},
       "fsid-aaaa detected w@r2 x@r2 y@r1 z@r1; fsid-bbbb gone since 5 x@r3",
       "r1"},
      {"a node is retired",
       {{"r2", found, a, {"x"}, json::parse(R"({"monmap":{"mons":[{"name":"x"},{"name":"v"}]}})")}},
       "fsid-aaaa detected x@r2 y@r1 z@r1; fsid-bbbb gone since 5 x@r3",
       "r1"},
  };
  CephClustersConfig known;
  // Counts the passes from 0, so "since 5" means the sixth entry.
  std::int64_t now = 0;
  for (Pass& pass : passes) {
    // The merge comes first, since it may change the outcomes that the sweep then reads.
    merge_detected_ceph_clusters(known, pass.probes, [&](const std::string& remote) { return remote != pass.removed; });
    sweep_ceph_clusters(known, pass.probes, now++);
    EXPECT_EQ(show(known), pass.known) << pass.what;
  }

  // Once this is set, neither a report with a new node nor a sweep that misses the cluster may
  // touch the registry.
  known.clusters[a].forgotten = 7;
  const CephClustersConfig before = known;
  std::vector<CephProbe> probes{{"r2", found, a, {"new"}}};
  merge_detected_ceph_clusters(known, probes, [](const std::string&) { return true; });
  sweep_ceph_clusters(known, {{"r2", no_ceph}}, now);
  EXPECT_EQ(known, before);
}

TEST(Ceph, RegistryKeepsWhatOthersWroteIntoIt) {
  const sys::TemporaryDirectory directory("/dev/shm");
  const std::string path = directory / "ceph-clusters.cfg", lock_path = directory / ".lck";
  auto preset = [] { return sys::CreateOptions{}; };
  // Uses the codec of the real registry, so the format tested is the one in use; just the paths
  // and the create options are the test's own.
  const zek_config::CephClustersFile file{path.c_str(), lock_path.c_str(), zek_config::ceph_clusters_file.codec, preset,
                                          preset};
  const auto write = [&](std::string_view text) { std::ofstream(path) << text; };
  const auto edit = [&](auto change) {
    edit_ceph_clusters(change, file);
    return sys::read_file_if_exists(path).value_or("no file");
  };
  // An edit without a change doesn't even create the file.
  EXPECT_EQ(edit([](auto&) {}), "no file");
  // Written as by hand: the member comes first, a property is unknown, a boolean says "yes", and
  // there are blank lines to spare.
  write(
      "ceph-member: member-aa\n\tcluster fsid-aaaa\n\tkind standalone\n\tauthid root@pam!x\n\taddress a:1\n\n"
      "ceph-cluster: fsid-bbbb\n\n\nceph-cluster: fsid-aaaa\n\tstretch-mode yes\n\tnote by hand\n");
  // Had the file been written anew, the clusters would come first.
  EXPECT_TRUE(edit([](auto&) {}).starts_with("ceph-member")) << "nothing has changed";
  // One change rewrites the whole file: sections and properties are sorted and "yes" becomes
  // "true", but the unknown note stays.
  EXPECT_EQ(edit([](auto& known) { known.clusters["fsid-aaaa"].state = zek_config::CephClusterState::gone; }),
            "ceph-cluster: fsid-aaaa\n\tnote by hand\n\tstate gone\n\tstretch-mode true\n\nceph-cluster: fsid-bbbb\n\n"
            "ceph-member: member-aa\n\taddress a:1\n\tauthid root@pam!x\n\tcluster fsid-aaaa\n\tkind standalone\n");
}

TEST(Ceph, SummaryTakesWhatItKnows) {
  // The status is what the cluster says, and the summary a piece of the JSON expected from it. The
  // keys come out sorted, so a piece with neighbouring keys also shows that nothing stands between
  // them: an empty active_name leaves no key between "health" and "mgr-standbys". 3.0 isn't taken
  // as an integer, so the two listed monitors are counted instead.
  struct Case {
    std::string_view status, summary;
  } cases[] = {
      {"{}", R"("health":"HEALTH_UNKNOWN","mons-in-quorum":0,"mons-total":0,"num-pgs":0,"num-pools":0,"osds-in":0)"},
      {R"([1])", R"("health":"HEALTH_UNKNOWN")"},
      {R"({"health":{"status":"HEALTH_WARN","checks":{"PG_DEGRADED":{"severity":"HEALTH_WARN","summary":{"message":"m"}},
           "OSD_DOWN":7}}})",
       R"("checks":[{"code":"OSD_DOWN","severity":"","summary":""},)"
       R"({"code":"PG_DEGRADED","severity":"HEALTH_WARN","summary":"m"}],"fsid":"f","health":"HEALTH_WARN")"},
      {R"({"osdmap":{"num_osds":9,"osdmap":{"num_osds":3}}})", R"("osds-total":3)"},
      {R"({"osdmap":{"num_osds":9}})", R"("osds-total":9)"},
      {R"({"monmap":{"num_mons":3.0,"mons":[1,2]},"quorum_names":["a"]})", R"("mons-in-quorum":1,"mons-total":2)"},
      {R"({"pgmap":{"degraded_ratio":0,"pgs_by_state":[1,{"state_name":"clean","count":2}]}})",
       R"("degraded-ratio":0.0,"fsid":"f")"},
      {R"({"mgrmap":{"active_name":"","standbys":[{"name":"a"},{},5]}})",
       R"("fsid":"f","health":"HEALTH_UNKNOWN","mgr-standbys":["a"])"},
  };
  for (const Case& one : cases) {
    const std::string summary = schema::write_json(summarize_ceph_status("f", json::parse(one.status)));
    // Looks for a piece and not the whole text, so a case names just what it is about.
    EXPECT_NE(summary.find(one.summary), summary.npos) << summary;
  }
}

}  // namespace
}  // namespace server::ceph

/*
 * Boils a cluster's raw Ceph status down to a summary, and keeps raw statuses in the global cache.
 * fetch_ceph_status_cached asks the members of a cluster when the cache has nothing recent enough,
 * while cache_ceph_status stores a status that the caller already has. All access goes through
 * cache_key, so both ways share one entry for a cluster, and both check the length first.
 */
#include "server/remotes/ceph/status.hpp"

#include "json/view.hpp"
#include "server/remotes/remote_cache.hpp"
#include "vxq-client/ceph.hpp"

namespace server::ceph {

CephStatusSummary summarize_ceph_status(std::string cluster, const JsonValue& status) {
  // Parts that are absent or of another type read as empty, so a status of {} or [1] gives
  // HEALTH_UNKNOWN and not an error.
  const json::View all(status), health = all["health"], pgs = all["pgmap"], mons = all["monmap"], mgrs = all["mgrmap"];
  // The numbers may lie one level deeper, in an "osdmap" within "osdmap"; if that one exists, it
  // wins over the outer one.
  const json::View osds = all["osdmap"].members().contains("osdmap") ? all["osdmap"]["osdmap"] : all["osdmap"];
  const auto count = [](json::View source) { return source.integer().value_or(0); };

  // Rates and ratios stay empty when the status lacks them, unlike the counts, which become 0: no
  // degraded_ratio is not the same as a ratio of 0.
  CephStatusSummary summary{.fsid = std::move(cluster),
                            .num_pools = count(pgs["num_pools"]),
                            .num_pgs = count(pgs["num_pgs"]),
                            .mgr_active = mgrs["active_name"].text(),
                            .client_read_bytes_sec = pgs["read_bytes_sec"].integer(),
                            .client_write_bytes_sec = pgs["write_bytes_sec"].integer(),
                            .client_read_ops_sec = pgs["read_op_per_sec"].integer(),
                            .client_write_ops_sec = pgs["write_op_per_sec"].integer(),
                            .recovery_bytes_sec = pgs["recovering_bytes_per_sec"].integer(),
                            .misplaced_ratio = pgs["misplaced_ratio"].number(),
                            .degraded_ratio = pgs["degraded_ratio"].number()};
  // Assigned on its own because designated initializers can't name the members of a base class.
  static_cast<CephOverview&>(summary) = {
      .health = health["status"].text().value_or("HEALTH_UNKNOWN"),
      .bytes_total = count(pgs["bytes_total"]),
      .bytes_used = count(pgs["bytes_used"]),
      .bytes_avail = count(pgs["bytes_avail"]),
      .osds_total = count(osds["num_osds"]),
      .osds_up = count(osds["num_up_osds"]),
      .osds_in = count(osds["num_in_osds"]),
      .mons_total = mons["num_mons"].integer().value_or(std::ssize(mons["mons"].elements())),
      .mons_in_quorum = std::ssize(all["quorum_names"].elements())};
  // An empty name then looks the same as a missing one, and the summary leaves it out.
  if (summary.mgr_active == "") summary.mgr_active.reset();
  for (const auto& [code, value] : health["checks"].members()) {
    const json::View check(value);
    summary.checks.push_back(
        {code, check["severity"].text().value_or(""), check["summary"]["message"].text().value_or("")});
  }
  for (const JsonValue& element : pgs["pgs_by_state"].elements()) {
    const json::View state(element);
    summary.pgs_by_state.push_back({state["state_name"].text().value_or(""), count(state["count"])});
  }
  // An entry without a name is skipped here, while checks and states above are kept with an empty
  // text.
  for (const JsonValue& element : mgrs["standbys"].elements())
    if (auto name = json::View(element)["name"].text()) summary.mgr_standbys.push_back(std::move(*name));
  return summary;
}

static std::string cache_key(std::string_view cluster) { return fmt::format("ceph-status-{}", cluster); }

// The cache lies in memory, and clusters may be invented. Real ones have some 100 KB to say.
static void check_length(const JsonValue& status) {
  // Measures the status as written out; the limit is 4 * 1048576 = 4194304 bytes, and exactly that
  // many still pass.
  if (json::to_text(status).size() > 4 << 20) throw Error("it is longer than 4 MiB");
}

void cache_ceph_status(const std::string& cluster, const JsonValue& status) {
  // Throws before anything is stored, so an earlier entry stays as it was.
  check_length(status);
  global_cache().set(cache_key(cluster), status, sys::epoch_i64());
}

std::optional<JsonValue> read_cached_ceph_status(const std::string& cluster, std::int64_t max_age) {
  auto entry = global_cache().get_if_readable<JsonValue>(cache_key(cluster), "ceph status", max_age);
  return entry ? std::optional(std::move(entry->value)) : std::nullopt;
}

void forget_ceph_status(const std::string& cluster) { global_cache().erase(cache_key(cluster)); }

static Async<JsonValue> fetch_status(std::string cluster, std::vector<CephMember> members) {
  try {
    // The length is checked within the callback, so an answer that is too long counts as a failure
    // of the member that gave it.
    co_return co_await ask_members(std::move(members),
                                   [](const vxq::VxqClient& remote, const CephMember&) -> Async<JsonValue> {
                                     JsonValue status = co_await remote(vxq::get_ceph_cluster_status);
                                     check_length(status);
                                     co_return status;
                                   });
  } catch (const Error& error) {
    throw with_context(fmt::format("ceph cluster {}: failed to read status: {}", cluster, error.message()));
  }
}

// Not a coroutine itself: its parameters end when it returns, so fetch_status has to take its own
// copies by value.
Async<JsonValue> fetch_ceph_status_cached(std::string cluster, std::vector<CephMember> members, std::int64_t max_age) {
  return cached_or_fetched(global_cache(), cache_key(cluster), "ceph status", max_age,
                           fetch_status(cluster, std::move(members)));
}

}  // namespace server::ceph

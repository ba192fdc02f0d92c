// The state of one Ceph cluster, as the hypervisor clusters that it runs on report it.
#pragma once
#include "server/remotes/connections.hpp"
#include "server/remotes/patience.hpp"
#include "vxq-client/client.hpp"
#include "zek-config/ceph_clusters.hpp"

namespace server::ceph {

using zek_config::CephMember;

struct CephHealthCheck {
  std::string code, severity, summary;

  static constexpr auto fields() {
    return schema::Fields{
        schema::members<&CephHealthCheck::code, &CephHealthCheck::severity, &CephHealthCheck::summary>};
  }
};

struct CephPgStateCount {
  std::string state_name;
  std::int64_t count;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&CephPgStateCount::state_name>("Joined names of the state.").named("state-name"),
                  field<&CephPgStateCount::count>("How many placement groups are in it.")};
  }
};

struct CephSummaryMember {
  zek_config::CephMemberKind kind;
  std::optional<std::string> remote, node, site;

  static constexpr auto fields() {
    return schema::Fields{schema::members<&CephSummaryMember::kind, &CephSummaryMember::remote,
                                          &CephSummaryMember::node, &CephSummaryMember::site>};
  }
};

// How a cluster is doing, in one line of a list. Everything is there once its status is known.
struct CephOverview {
  std::optional<std::string> health;
  std::optional<std::int64_t> bytes_total, bytes_used, bytes_avail, osds_total, osds_up, osds_in, mons_total,
      mons_in_quorum;

  static constexpr auto fields() {
    using namespace schema;
    using T = CephOverview;
    return Fields{field<&T::health>("Overall health: HEALTH_OK, HEALTH_WARN or HEALTH_ERR."),
                  field<&T::bytes_total>("Raw capacity in bytes.").named("bytes-total"),
                  field<&T::bytes_used>("Used raw capacity in bytes.").named("bytes-used"),
                  field<&T::bytes_avail>("Free raw capacity in bytes.").named("bytes-avail"),
                  field<&T::osds_total>("Number of OSDs.").named("osds-total"),
                  field<&T::osds_up>("OSDs that run.").named("osds-up"),
                  field<&T::osds_in>("OSDs that take part.").named("osds-in"),
                  field<&T::mons_total>("Number of monitors.").named("mons-total"),
                  field<&T::mons_in_quorum>("Monitors in the quorum.").named("mons-in-quorum")};
  }
};

struct CephStatusSummary : CephOverview {
  std::string fsid;
  std::vector<CephHealthCheck> checks;
  std::int64_t num_pools = 0, num_pgs = 0;
  std::vector<CephPgStateCount> pgs_by_state;
  std::optional<std::string> mgr_active;
  std::vector<std::string> mgr_standbys;
  std::optional<std::int64_t> client_read_bytes_sec, client_write_bytes_sec, client_read_ops_sec, client_write_ops_sec;
  std::optional<std::int64_t> recovery_bytes_sec;
  std::optional<double> misplaced_ratio, degraded_ratio;

  // What the status itself doesn't tell.
  std::optional<std::string> fullest_pool;
  std::optional<double> fullest_pool_used;  // in percent
  std::optional<std::string> version;
  std::optional<bool> version_mixed;  // set where the monitors have several
  std::vector<CephSummaryMember> members;

  static constexpr schema::RecordOptions options{.description = "State of a Ceph cluster."};
  static constexpr auto fields() {
    using namespace schema;
    using T = CephStatusSummary;
    return Fields{
        CephOverview::fields(),
        field<&T::fsid>("Ceph cluster identifier (fsid)."),
        field<&T::checks>("Active health checks.").defaulted().unless_empty(),
        field<&T::num_pools>("Number of pools.").named("num-pools"),
        field<&T::num_pgs>("Number of placement groups.").named("num-pgs"),
        field<&T::pgs_by_state>("Placement groups by their state.").named("pgs-by-state").defaulted().unless_empty(),
        field<&T::mgr_active>("Name of the active manager.").named("mgr-active"),
        field<&T::mgr_standbys>("Names of the standby managers.").named("mgr-standbys").defaulted().unless_empty(),
        field<&T::client_read_bytes_sec>("Bytes that clients read per second.").named("client-read-bytes-sec"),
        field<&T::client_write_bytes_sec>("Bytes that clients write per second.").named("client-write-bytes-sec"),
        field<&T::client_read_ops_sec>("Reads of clients per second.").named("client-read-ops-sec"),
        field<&T::client_write_ops_sec>("Writes of clients per second.").named("client-write-ops-sec"),
        field<&T::recovery_bytes_sec>("Bytes recovered per second.").named("recovery-bytes-sec"),
        field<&T::misplaced_ratio>("Share of misplaced objects.").named("misplaced-ratio"),
        field<&T::degraded_ratio>("Share of degraded objects.").named("degraded-ratio"),
        field<&T::fullest_pool>("Name of the pool that is filled most.").named("fullest-pool"),
        field<&T::fullest_pool_used>("How much of that pool is used, in percent.").named("fullest-pool-used"),
        field<&T::version>("Newest Ceph version of the monitors."),
        field<&T::version_mixed>("Set while the monitors run several versions.").named("version-mixed"),
        field<&T::members>("Through whom the cluster can be reached.").defaulted().unless_empty()};
  }
};

// Reads what is known of the status; the rest counts as 0 or is left out.
CephStatusSummary summarize_ceph_status(std::string cluster, const JsonValue& status);

// Calls `ask(VxqClient, CephMember)` for one member after the other, until one can answer: any node may be off. Throws
// the first error when none can.
template <class Ask>
auto ask_members(std::vector<CephMember> members, Ask ask)
    -> std::invoke_result_t<const Ask&, const vxq::VxqClient&, const CephMember&> {
  const auto patience = Patience::with_one();
  std::exception_ptr failure;
  for (const CephMember& member : members) {
    if (!member.has_remote()) continue;
    try {
      const vxq::VxqClient remote(patience.connect(configured_remote(*member.remote, zek::RemoteType::vxq)));
      co_return co_await ask(remote, member);
    } catch (const Error&) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (!failure) throw Error("ceph cluster has no VXQ member to connect through");
  std::rethrow_exception(failure);
}

// Every status that a remote tells is kept for all who ask later. These block.
void cache_ceph_status(const std::string& cluster, const JsonValue& status);
std::optional<JsonValue> read_cached_ceph_status(const std::string& cluster, std::int64_t max_age);
void forget_ceph_status(const std::string& cluster);

// The status as it was less than `max_age` seconds ago, or as it is now.
Async<JsonValue> fetch_ceph_status_cached(std::string cluster, std::vector<CephMember> members, std::int64_t max_age);

}  // namespace server::ceph

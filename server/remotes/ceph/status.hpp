// The state of one Ceph cluster, as the hypervisor clusters that it runs on report it.
#pragma once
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

struct CephStatusSummary {
  std::string fsid, health;
  std::vector<CephHealthCheck> checks;
  std::int64_t bytes_total = 0, bytes_used = 0, bytes_avail = 0, num_pools = 0, num_pgs = 0;
  std::vector<CephPgStateCount> pgs_by_state;
  std::int64_t osds_total = 0, osds_up = 0, osds_in = 0, mons_total = 0, mons_in_quorum = 0;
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

  static const schema::RecordOf<CephStatusSummary> record;
};

// Reads what is known of the status; the rest counts as 0 or is left out.
CephStatusSummary summarize_ceph_status(std::string cluster, const JsonValue& status);

struct Connection {
  CephMember member;
  vxq::VxqClient remote;
};

// Through the first member whose remote is configured. This reads files and contacts nobody.
Connection connect_ceph_cluster(const std::vector<CephMember>& members);

// Every status that a remote tells is kept for all who ask later. Both block.
void cache_ceph_status(const std::string& cluster, const JsonValue& status);
std::optional<JsonValue> read_cached_ceph_status(const std::string& cluster, std::int64_t max_age);

// The status as it was less than `max_age` seconds ago, or as it is now.
Async<JsonValue> fetch_ceph_status_cached(std::string cluster, std::vector<CephMember> members, std::int64_t max_age);

}  // namespace server::ceph

// Settings of hypervisor clusters' firewalls, as they are changed; `remove` names those to delete.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

struct UpdateClusterFirewallOptions {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;
  std::optional<bool> ebtables;
  std::optional<std::uint64_t> enable;
  std::optional<std::string> log_ratelimit;
  std::optional<FirewallFWPolicy> policy_forward;
  std::optional<FirewallIOPolicy> policy_in, policy_out;

  static const schema::RecordOf<UpdateClusterFirewallOptions> record;
};

struct UpdateNodeFirewallOptions {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;
  std::optional<bool> enable;
  std::optional<FirewallLogLevel> log_level_forward, log_level_in, log_level_out;
  std::optional<bool> log_nf_conntrack, ndp, nf_conntrack_allow_invalid;
  std::optional<schema::ListText<FwConntrackHelper>> nf_conntrack_helpers;
  std::optional<std::uint64_t> nf_conntrack_max, nf_conntrack_tcp_timeout_established;
  std::optional<std::uint8_t> nf_conntrack_tcp_timeout_syn_recv;
  std::optional<bool> nftables, nosmurfs, protection_synflood;
  std::optional<std::int64_t> protection_synflood_burst, protection_synflood_rate;
  std::optional<FirewallLogLevel> smurf_log_level, tcp_flags_log_level;
  std::optional<bool> tcpflags;

  static const schema::RecordOf<UpdateNodeFirewallOptions> record;
};

// Of virtual machines and containers alike.
struct UpdateGuestFirewallOptions {
  std::optional<std::vector<std::string>> remove;
  std::optional<bool> dhcp;
  std::optional<std::string> digest;
  std::optional<bool> enable, ipfilter;
  std::optional<FirewallLogLevel> log_level_in, log_level_out;
  std::optional<bool> macfilter, ndp;
  std::optional<FirewallIOPolicy> policy_in, policy_out;
  std::optional<bool> radv;

  static const schema::RecordOf<UpdateGuestFirewallOptions> record;
};

}  // namespace vxq

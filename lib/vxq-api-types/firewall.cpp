#include "vxq-api-types/firewall.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUpdateClusterFirewallOptions{
    field<&UpdateClusterFirewallOptions::remove>().named("delete"),
    members<&UpdateClusterFirewallOptions::digest, &UpdateClusterFirewallOptions::ebtables,
            &UpdateClusterFirewallOptions::enable, &UpdateClusterFirewallOptions::log_ratelimit,
            &UpdateClusterFirewallOptions::policy_forward, &UpdateClusterFirewallOptions::policy_in,
            &UpdateClusterFirewallOptions::policy_out>};
constinit const RecordOf<UpdateClusterFirewallOptions> UpdateClusterFirewallOptions::record{
    kUpdateClusterFirewallOptions};

static constexpr Fields kUpdateNodeFirewallOptions{
    field<&UpdateNodeFirewallOptions::remove>().named("delete"),
    members<&UpdateNodeFirewallOptions::digest, &UpdateNodeFirewallOptions::enable,
            &UpdateNodeFirewallOptions::log_level_forward, &UpdateNodeFirewallOptions::log_level_in,
            &UpdateNodeFirewallOptions::log_level_out, &UpdateNodeFirewallOptions::log_nf_conntrack,
            &UpdateNodeFirewallOptions::ndp, &UpdateNodeFirewallOptions::nf_conntrack_allow_invalid,
            &UpdateNodeFirewallOptions::nf_conntrack_helpers, &UpdateNodeFirewallOptions::nf_conntrack_max,
            &UpdateNodeFirewallOptions::nf_conntrack_tcp_timeout_established,
            &UpdateNodeFirewallOptions::nf_conntrack_tcp_timeout_syn_recv, &UpdateNodeFirewallOptions::nftables,
            &UpdateNodeFirewallOptions::nosmurfs, &UpdateNodeFirewallOptions::protection_synflood,
            &UpdateNodeFirewallOptions::protection_synflood_burst, &UpdateNodeFirewallOptions::protection_synflood_rate,
            &UpdateNodeFirewallOptions::smurf_log_level, &UpdateNodeFirewallOptions::tcp_flags_log_level,
            &UpdateNodeFirewallOptions::tcpflags>};
constinit const RecordOf<UpdateNodeFirewallOptions> UpdateNodeFirewallOptions::record{kUpdateNodeFirewallOptions};

static constexpr Fields kUpdateGuestFirewallOptions{
    field<&UpdateGuestFirewallOptions::remove>().named("delete"),
    members<&UpdateGuestFirewallOptions::dhcp, &UpdateGuestFirewallOptions::digest, &UpdateGuestFirewallOptions::enable,
            &UpdateGuestFirewallOptions::ipfilter, &UpdateGuestFirewallOptions::log_level_in,
            &UpdateGuestFirewallOptions::log_level_out, &UpdateGuestFirewallOptions::macfilter,
            &UpdateGuestFirewallOptions::ndp, &UpdateGuestFirewallOptions::policy_in,
            &UpdateGuestFirewallOptions::policy_out, &UpdateGuestFirewallOptions::radv>};
constinit const RecordOf<UpdateGuestFirewallOptions> UpdateGuestFirewallOptions::record{kUpdateGuestFirewallOptions};

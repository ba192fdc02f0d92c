#include "vxq-api-types/firewall.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUpdateClusterFirewallOptions{
    field<&UpdateClusterFirewallOptions::remove>("delete"),
    field<&UpdateClusterFirewallOptions::digest>("digest"),
    field<&UpdateClusterFirewallOptions::ebtables>("ebtables"),
    field<&UpdateClusterFirewallOptions::enable>("enable"),
    field<&UpdateClusterFirewallOptions::log_ratelimit>("log_ratelimit"),
    field<&UpdateClusterFirewallOptions::policy_forward>("policy_forward"),
    field<&UpdateClusterFirewallOptions::policy_in>("policy_in"),
    field<&UpdateClusterFirewallOptions::policy_out>("policy_out")};
constinit const RecordOf<UpdateClusterFirewallOptions> UpdateClusterFirewallOptions::record{
    "UpdateClusterFirewallOptions", "", kUpdateClusterFirewallOptions};

static constexpr Fields kUpdateNodeFirewallOptions{
    field<&UpdateNodeFirewallOptions::remove>("delete"),
    field<&UpdateNodeFirewallOptions::digest>("digest"),
    field<&UpdateNodeFirewallOptions::enable>("enable"),
    field<&UpdateNodeFirewallOptions::log_level_forward>("log_level_forward"),
    field<&UpdateNodeFirewallOptions::log_level_in>("log_level_in"),
    field<&UpdateNodeFirewallOptions::log_level_out>("log_level_out"),
    field<&UpdateNodeFirewallOptions::log_nf_conntrack>("log_nf_conntrack"),
    field<&UpdateNodeFirewallOptions::ndp>("ndp"),
    field<&UpdateNodeFirewallOptions::nf_conntrack_allow_invalid>("nf_conntrack_allow_invalid"),
    field<&UpdateNodeFirewallOptions::nf_conntrack_helpers>("nf_conntrack_helpers"),
    field<&UpdateNodeFirewallOptions::nf_conntrack_max>("nf_conntrack_max"),
    field<&UpdateNodeFirewallOptions::nf_conntrack_tcp_timeout_established>("nf_conntrack_tcp_timeout_established"),
    field<&UpdateNodeFirewallOptions::nf_conntrack_tcp_timeout_syn_recv>("nf_conntrack_tcp_timeout_syn_recv"),
    field<&UpdateNodeFirewallOptions::nftables>("nftables"),
    field<&UpdateNodeFirewallOptions::nosmurfs>("nosmurfs"),
    field<&UpdateNodeFirewallOptions::protection_synflood>("protection_synflood"),
    field<&UpdateNodeFirewallOptions::protection_synflood_burst>("protection_synflood_burst"),
    field<&UpdateNodeFirewallOptions::protection_synflood_rate>("protection_synflood_rate"),
    field<&UpdateNodeFirewallOptions::smurf_log_level>("smurf_log_level"),
    field<&UpdateNodeFirewallOptions::tcp_flags_log_level>("tcp_flags_log_level"),
    field<&UpdateNodeFirewallOptions::tcpflags>("tcpflags")};
constinit const RecordOf<UpdateNodeFirewallOptions> UpdateNodeFirewallOptions::record{"UpdateNodeFirewallOptions", "",
                                                                                      kUpdateNodeFirewallOptions};

static constexpr Fields kUpdateGuestFirewallOptions{field<&UpdateGuestFirewallOptions::remove>("delete"),
                                                    field<&UpdateGuestFirewallOptions::dhcp>("dhcp"),
                                                    field<&UpdateGuestFirewallOptions::digest>("digest"),
                                                    field<&UpdateGuestFirewallOptions::enable>("enable"),
                                                    field<&UpdateGuestFirewallOptions::ipfilter>("ipfilter"),
                                                    field<&UpdateGuestFirewallOptions::log_level_in>("log_level_in"),
                                                    field<&UpdateGuestFirewallOptions::log_level_out>("log_level_out"),
                                                    field<&UpdateGuestFirewallOptions::macfilter>("macfilter"),
                                                    field<&UpdateGuestFirewallOptions::ndp>("ndp"),
                                                    field<&UpdateGuestFirewallOptions::policy_in>("policy_in"),
                                                    field<&UpdateGuestFirewallOptions::policy_out>("policy_out"),
                                                    field<&UpdateGuestFirewallOptions::radv>("radv")};
constinit const RecordOf<UpdateGuestFirewallOptions> UpdateGuestFirewallOptions::record{
    "UpdateGuestFirewallOptions", "", kUpdateGuestFirewallOptions};

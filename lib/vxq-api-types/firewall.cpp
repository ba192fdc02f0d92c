/*
 * Describes the members of the firewall types to the schema library: their keys, texts, defaults
 * and bounds. The options of clusters, nodes and guests have one constexpr list per level, which
 * feeds the record of that level and is then joined with the two fields of kChange for the
 * matching update type. An option added to a level's list thus reaches both records. Types that
 * need no texts or bounds pass bare member pointers instead. Lists come before the records that
 * use them, and the records are constant-initialised, so they are ready before any dynamic
 * initialisation runs.
 */
#include "vxq-api-types/firewall.hpp"

#include "vxq-api-types/formats.hpp"

using namespace schema;
using namespace vxq;

// Shared by the switches below, so that each field shows at a glance what an absent key means. An
// empty optional is not the same as false: a node answer without ndp means on, one without
// nftables means off. Code that reads these members has to pick the fallback that stands here.
static constexpr BooleanSchema kOn{.default_value = true}, kOff{.default_value = false};
// Used for the log levels of nodes, guests and single rules. The cluster level has no such field.
static constexpr StringSchema kLogLevel = by_default<FirewallLogLevel>("nolog");

// Describes the inside of one text, ClusterFirewallOptions::log_ratelimit. That member stays a
// plain string; this type lends its schema to the field in kClusterOptions and is not a member of
// the options.
struct LogRatelimit {
  bool enable;
  std::optional<std::uint64_t> burst;
  // A count per unit of time such as "1/second", kept as text. The schema gives it no pattern.
  std::optional<std::string> rate;

  // A value without a key belongs to `enable`, so "1,burst=10" says the same as
  // "enable=1,burst=10".
  static constexpr RecordOptions options{.default_key = "enable"};
  // A function, since its body sees the class complete, while the initialiser of a static data
  // member inside the class would not.
  static constexpr auto fields() {
    // With the defaults below, a burst of 5 and a rate of "1/second", the first five packets of a
    // flood are logged at once, and after that one more for each second in which the bucket
    // refills.
    return Fields{field<&LogRatelimit::enable>("Enable or disable log rate limiting", kOn),
                  field<&LogRatelimit::burst>(
                      "Initial burst of packages which will always get logged before the rate\nis applied",
                      IntegerSchema{.default_value = 5, .minimum = 0}),
                  field<&LogRatelimit::rate>("Frequency with which the burst bucket gets refilled",
                                             StringSchema{.default_value = "1/second"})};
  }
};

// Here `enable` is a number with 0 as its default, not a boolean as for nodes and guests.
// policy_forward takes its words from FirewallFWPolicy, which knows no REJECT, while policy_in and
// policy_out take FirewallIOPolicy. Those two state no default, so an empty one tells nothing
// about what the cluster does. log_ratelimit has the schema of LogRatelimit attached as the format
// of its text.
static constexpr Fields kClusterOptions{
    field<&ClusterFirewallOptions::ebtables>("Enable ebtables rules cluster wide.", kOn),
    field<&ClusterFirewallOptions::enable>("Enable or disable the firewall cluster wide.",
                                           IntegerSchema{.default_value = 0, .minimum = 0}),
    field<&ClusterFirewallOptions::log_ratelimit>(
        "Log ratelimiting settings", StringSchema{.format = PropertyStringFormat{schema_of<LogRatelimit>()}}),
    field<&ClusterFirewallOptions::policy_forward>("Firewall IO policies.", by_default<FirewallFWPolicy>("ACCEPT")),
    field<&ClusterFirewallOptions::policy_in>("Firewall IO policies."),
    field<&ClusterFirewallOptions::policy_out>("Firewall IO policies.")};
// constinit makes the build fail if the record can't be computed at compile time. Other
// translation units may therefore use it from their own initialisers, whatever the order.
constinit const RecordOf<ClusterFirewallOptions> ClusterFirewallOptions::record{kClusterOptions};

// Bounds and member types belong together: nf_conntrack_tcp_timeout_syn_recv runs from 30 to 60
// and is stored in eight bits, while nf_conntrack_max starts at 32768 and needs a wide type.
// `enable` is on by default here, unlike at the other two levels. nf_conntrack_helpers has no
// default, so an absent list is just absent.
static constexpr Fields kNodeOptions{
    field<&NodeFirewallOptions::enable>("Enable host firewall rules.", kOn),
    field<&NodeFirewallOptions::log_level_forward>("Firewall log levels.", kLogLevel),
    field<&NodeFirewallOptions::log_level_in>("Firewall log levels.", kLogLevel),
    field<&NodeFirewallOptions::log_level_out>("Firewall log levels.", kLogLevel),
    field<&NodeFirewallOptions::log_nf_conntrack>("Enable logging of conntrack information.", kOff),
    field<&NodeFirewallOptions::ndp>("Enable NDP (Neighbor Discovery Protocol).", kOn),
    field<&NodeFirewallOptions::nf_conntrack_allow_invalid>("Allow invalid packets on connection tracking.", kOff),
    field<&NodeFirewallOptions::nf_conntrack_helpers>(
        "Enable conntrack helpers for specific protocols. Supported protocols:\n"
        "amanda, ftp, irc, netbios-ns, pptp, sane, sip, snmp, tftp"),
    field<&NodeFirewallOptions::nf_conntrack_max>("Maximum number of tracked connections.",
                                                  IntegerSchema{.default_value = 262144, .minimum = 32768}),
    field<&NodeFirewallOptions::nf_conntrack_tcp_timeout_established>(
        "Conntrack established timeout.", IntegerSchema{.default_value = 432000, .minimum = 7875}),
    field<&NodeFirewallOptions::nf_conntrack_tcp_timeout_syn_recv>(
        "Conntrack syn recv timeout.", IntegerSchema{.default_value = 60, .minimum = 30, .maximum = 60}),
    field<&NodeFirewallOptions::nftables>("Enable nftables based firewall (tech preview)", kOff),
    field<&NodeFirewallOptions::nosmurfs>("Enable SMURFS filter.", kOff),
    field<&NodeFirewallOptions::protection_synflood>("Enable synflood protection", kOff),
    field<&NodeFirewallOptions::protection_synflood_burst>("Synflood protection rate burst by ip src.",
                                                           IntegerSchema{.default_value = 1000}),
    field<&NodeFirewallOptions::protection_synflood_rate>("Synflood protection rate syn/sec by ip src.",
                                                          IntegerSchema{.default_value = 200}),
    field<&NodeFirewallOptions::smurf_log_level>("Firewall log levels.", kLogLevel),
    field<&NodeFirewallOptions::tcp_flags_log_level>("Firewall log levels.", kLogLevel),
    field<&NodeFirewallOptions::tcpflags>("Filter illegal combinations of TCP flags.", kOff)};
constinit const RecordOf<NodeFirewallOptions> NodeFirewallOptions::record{kNodeOptions};

// Of the switches, macfilter and ndp are on when absent and the others are off. That includes
// `enable`: a guest without the key has its firewall rules off, although a node without it has
// them on.
static constexpr Fields kGuestOptions{
    field<&GuestFirewallOptions::dhcp>("Enable DHCP.", kOff),
    field<&GuestFirewallOptions::enable>("Enable/disable firewall rules.", kOff),
    field<&GuestFirewallOptions::ipfilter>("Enable default IP filters. This is equivalent to adding an empty\n"
                                           "IP set ipfilter-net<number> for every interface. Such a set restricts\n"
                                           "the interface by default, for example its IPv6 link-local address to\n"
                                           "the one that follows from its MAC address. The addresses that are\n"
                                           "configured for a container are added to it.",
                                           kOff),
    field<&GuestFirewallOptions::log_level_in>("Firewall log levels.", kLogLevel),
    field<&GuestFirewallOptions::log_level_out>("Firewall log levels.", kLogLevel),
    field<&GuestFirewallOptions::macfilter>("Enable/disable MAC address filter.", kOn),
    field<&GuestFirewallOptions::ndp>("Enable NDP (Neighbor Discovery Protocol).", kOn),
    field<&GuestFirewallOptions::policy_in>("Firewall IO policies."),
    field<&GuestFirewallOptions::policy_out>("Firewall IO policies."),
    field<&GuestFirewallOptions::radv>("Allow sending Router Advertisement.", kOff)};
constinit const RecordOf<GuestFirewallOptions> GuestFirewallOptions::record{kGuestOptions};

// An object of its own because the ArraySchema below keeps a pointer to it, and a constant may
// point only to something with static storage. The pattern asks for at least two characters:
// "policy_in" fits, "a" does not.
static constexpr Schema kOptionName{
    StringSchema{.description = "List item of type vxq-configid.", .format = &config_id_pattern}};
// A template, as the three update types each declare their own `remove` and `digest` and a member
// pointer names one class. The texts and bounds are thus written once for the three.
template <class Update>
static constexpr Fields kChange{
    // `delete` is a keyword in C++, so the member is called `remove` and gets its key by hand.
    // Without the renaming, the cluster would be sent a key it doesn't know.
    field<&Update::remove>("A list of settings you want to delete.", ArraySchema{.items = &kOptionName})
        .named("delete"),
    field<&Update::digest>("Prevent changes if current configuration file has a different digest.\n"
                           "This can be used to prevent concurrent modifications.",
                           StringSchema{.max_length = 64})};

// Joins two lists into one. The pointers in the first are to members of the base class, which also
// work on objects of a derived one, so the options need not be described again for the update
// type.
static constexpr Fields kUpdateCluster{kClusterOptions, kChange<UpdateClusterFirewallOptions>};
constinit const RecordOf<UpdateClusterFirewallOptions> UpdateClusterFirewallOptions::record{kUpdateCluster};
// An update with ndp set and `remove` holding "nftables" has the keys ndp and delete. An empty
// optional asks for nothing, so an option goes back to its default by being named in `remove`, not
// by being left empty.
static constexpr Fields kUpdateNode{kNodeOptions, kChange<UpdateNodeFirewallOptions>};
constinit const RecordOf<UpdateNodeFirewallOptions> UpdateNodeFirewallOptions::record{kUpdateNode};
static constexpr Fields kUpdateGuest{kGuestOptions, kChange<UpdateGuestFirewallOptions>};
constinit const RecordOf<UpdateGuestFirewallOptions> UpdateGuestFirewallOptions::record{kUpdateGuest};

// Action, pos and type are plain members and so belong to every rule; the others are optional.
// Action is text and not an enumeration because the name of a security group may stand there too.
// `enable` and ipversion are numbers. An absent log means "nolog".
static constexpr Fields kRule{
    field<&ListFirewallRules::action>("Rule action ('ACCEPT', 'DROP', 'REJECT') or security group name"),
    field<&ListFirewallRules::comment>("Descriptive comment"),
    field<&ListFirewallRules::dest>("Restrict packet destination address"),
    field<&ListFirewallRules::dport>("Restrict TCP/UDP destination port"),
    field<&ListFirewallRules::enable>("Flag to enable/disable a rule"),
    field<&ListFirewallRules::icmp_type>(
        "Specify icmp-type. Only valid if proto equals 'icmp' or\n'icmpv6'/'ipv6-icmp'"),
    field<&ListFirewallRules::iface>(
        "Network interface name. You have to use network configuration key names\nfor VMs and containers"),
    field<&ListFirewallRules::ipversion>("IP version (4 or 6) - automatically determined from source/dest\naddresses"),
    field<&ListFirewallRules::log>("Firewall log levels.", kLogLevel),
    field<&ListFirewallRules::macro>("Use predefined standard macro"),
    field<&ListFirewallRules::pos>("Rule position in the ruleset"),
    field<&ListFirewallRules::proto>(
        "IP protocol. You can use protocol names ('tcp'/'udp') or simple numbers,\nas defined in '/etc/protocols'"),
    field<&ListFirewallRules::source>("Restrict packet source address"),
    field<&ListFirewallRules::sport>("Restrict TCP/UDP source port"),
    field<&ListFirewallRules::type>("Rule type")};
constinit const RecordOf<ListFirewallRules> ListFirewallRules::record{kRule};

// A record covers the members listed here. A new member of the struct has to be added to this list
// as well, or it is neither read nor written. The same holds for the lists that follow.
constinit const RecordOf<FirewallMacro> FirewallMacro::record{members<&FirewallMacro::descr, &FirewallMacro::macro>};

constinit const RecordOf<FirewallAlias> FirewallAlias::record{
    members<&FirewallAlias::cidr, &FirewallAlias::comment, &FirewallAlias::digest, &FirewallAlias::name>};
// Has no digest, since an alias that is yet to be created has no earlier state to compare with.
constinit const RecordOf<CreateFirewallAlias> CreateFirewallAlias::record{
    members<&CreateFirewallAlias::cidr, &CreateFirewallAlias::comment, &CreateFirewallAlias::name>};
constinit const RecordOf<UpdateFirewallAlias> UpdateFirewallAlias::record{
    members<&UpdateFirewallAlias::cidr, &UpdateFirewallAlias::comment, &UpdateFirewallAlias::digest,
            &UpdateFirewallAlias::rename>};

constinit const RecordOf<FirewallIpSetListItem> FirewallIpSetListItem::record{
    members<&FirewallIpSetListItem::comment, &FirewallIpSetListItem::digest, &FirewallIpSetListItem::name>};
constinit const RecordOf<FirewallIpSet> FirewallIpSet::record{
    members<&FirewallIpSet::cidr, &FirewallIpSet::comment, &FirewallIpSet::digest, &FirewallIpSet::nomatch>};
constinit const RecordOf<AddFirewallIpSetEntry> AddFirewallIpSetEntry::record{
    members<&AddFirewallIpSetEntry::cidr, &AddFirewallIpSetEntry::comment, &AddFirewallIpSetEntry::nomatch>};
// Has no cidr: the entry to change must be named outside this record.
constinit const RecordOf<UpdateFirewallIpSetEntry> UpdateFirewallIpSetEntry::record{
    members<&UpdateFirewallIpSetEntry::comment, &UpdateFirewallIpSetEntry::digest, &UpdateFirewallIpSetEntry::nomatch>};

constinit const RecordOf<FirewallRef> FirewallRef::record{
    members<&FirewallRef::comment, &FirewallRef::name, &FirewallRef::ref, &FirewallRef::scope, &FirewallRef::type>};

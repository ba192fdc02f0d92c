// Firewalls of hypervisor clusters, of their nodes and of their guests.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

using FwConntrackHelper =
    schema::OpenEnum<"FwConntrackHelper", "amanda", "ftp", "irc", "netbios-ns", "pptp", "sane", "sip", "snmp", "tftp">;

// The options of the three levels. What a cluster leaves out has its default there; none is filled in here.
struct ClusterFirewallOptions {
  std::optional<bool> ebtables;
  // Two questions in one member: whether the key was given, and whether the number is 0. Testing
  // the optional alone would take an explicit 0 for on.
  std::optional<std::uint64_t> enable;
  // The text as the cluster gives it, for example "enable=1,burst=10,rate=5/second". Whoever needs
  // the parts has to take it apart.
  std::optional<std::string> log_ratelimit;
  std::optional<FirewallFWPolicy> policy_forward;
  std::optional<FirewallIOPolicy> policy_in, policy_out;

  // The keys of these options are written with underscores, such as policy_in, and must stay so.
  // The update type inherits this constant and need not repeat it.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterFirewallOptions> record;
};
struct NodeFirewallOptions {
  std::optional<bool> enable;
  std::optional<FirewallLogLevel> log_level_forward, log_level_in, log_level_out;
  std::optional<bool> log_nf_conntrack, ndp, nf_conntrack_allow_invalid;
  // One text that lists several helpers, not an array of texts.
  std::optional<schema::ListText<FwConntrackHelper>> nf_conntrack_helpers;
  std::optional<std::uint64_t> nf_conntrack_max, nf_conntrack_tcp_timeout_established;
  // Eight bits suffice because the record caps the value at 60. A cap above 255 would need a wider
  // type here too.
  std::optional<std::uint8_t> nf_conntrack_tcp_timeout_syn_recv;
  std::optional<bool> nftables, nosmurfs, protection_synflood;
  std::optional<std::int64_t> protection_synflood_burst, protection_synflood_rate;
  std::optional<FirewallLogLevel> smurf_log_level, tcp_flags_log_level;
  std::optional<bool> tcpflags;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<NodeFirewallOptions> record;
};
struct GuestFirewallOptions {  // of virtual machines and containers alike
  std::optional<bool> dhcp, enable, ipfilter;
  std::optional<FirewallLogLevel> log_level_in, log_level_out;
  std::optional<bool> macfilter, ndp;
  std::optional<FirewallIOPolicy> policy_in, policy_out;
  std::optional<bool> radv;

  // Declared again at each level, as the three option types share no base class.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<GuestFirewallOptions> record;
};

// A change of options: `remove` names those to delete. The cluster itself compares the digest.
struct UpdateClusterFirewallOptions : ClusterFirewallOptions {
  // Holds keys as the cluster spells them, "log_ratelimit" for instance. The optional tells a list
  // that wasn't given from one that is empty.
  std::optional<std::vector<std::string>> remove;
  // At most 64 characters. Left empty, it gives the cluster nothing to compare, and a change made
  // by someone else in the meantime goes unnoticed.
  std::optional<std::string> digest;

  // Hides the record of the base class. Without this declaration the name would still resolve, but
  // to a record that lacks `remove` and `digest`, and both would be lost silently.
  static const schema::RecordOf<UpdateClusterFirewallOptions> record;
};
struct UpdateNodeFirewallOptions : NodeFirewallOptions {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;

  static const schema::RecordOf<UpdateNodeFirewallOptions> record;
};
struct UpdateGuestFirewallOptions : GuestFirewallOptions {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;

  static const schema::RecordOf<UpdateGuestFirewallOptions> record;
};

struct ListFirewallRules {  // one rule of the list
  std::string action;
  std::optional<std::string> comment, dest, dport;
  // A number, not a boolean: 0 is off, and an empty optional means the key was absent.
  std::optional<std::int64_t> enable;
  std::optional<std::string> icmp_type, iface;
  std::optional<std::int64_t> ipversion;
  std::optional<FirewallLogLevel> log;
  std::optional<std::string> macro;
  std::int64_t pos;
  std::optional<std::string> proto, source, sport;
  std::string type;

  static const schema::RecordOf<ListFirewallRules> record;
};

struct FirewallMacro {
  std::string descr, macro;

  static const schema::RecordOf<FirewallMacro> record;
};

// Names for addresses and networks.
struct FirewallAlias {
  std::string cidr;
  std::optional<std::string> comment;
  // The digest belongs to the state that was read. Pass it on in UpdateFirewallAlias::digest to
  // guard a change based on that state.
  std::string digest, name;

  static const schema::RecordOf<FirewallAlias> record;
};
struct CreateFirewallAlias {
  std::string cidr;
  std::optional<std::string> comment;
  std::string name;

  static const schema::RecordOf<CreateFirewallAlias> record;
};
struct UpdateFirewallAlias {
  // Not optional, so even a mere change of name or comment has to repeat the address.
  std::string cidr;
  // `rename` is the new name. The present one is not part of this type and has to be given
  // elsewhere.
  std::optional<std::string> comment, digest, rename;

  static const schema::RecordOf<UpdateFirewallAlias> record;
};

// Sets of addresses and networks.
struct FirewallIpSetListItem {
  std::optional<std::string> comment;
  std::string digest, name;

  static const schema::RecordOf<FirewallIpSetListItem> record;
};
struct FirewallIpSet {  // one entry of a set
  std::string cidr;
  std::optional<std::string> comment;
  std::string digest;
  std::optional<bool> nomatch;

  static const schema::RecordOf<FirewallIpSet> record;
};
struct AddFirewallIpSetEntry {
  std::string cidr;
  std::optional<std::string> comment;
  std::optional<bool> nomatch;

  static const schema::RecordOf<AddFirewallIpSetEntry> record;
};
struct UpdateFirewallIpSetEntry {
  std::optional<std::string> comment, digest;
  std::optional<bool> nomatch;

  static const schema::RecordOf<UpdateFirewallIpSetEntry> record;
};

// What a rule may refer to: an alias or a set.
struct FirewallRef {
  std::optional<std::string> comment;
  std::string name, ref, scope;
  // An open enumeration, so code that branches on it needs a path for words other than "alias" and
  // "ipset".
  ClusterFirewallRefsType type;

  static const schema::RecordOf<FirewallRef> record;
};

}  // namespace vxq

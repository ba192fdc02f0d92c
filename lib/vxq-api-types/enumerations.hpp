// The enumerations of the hypervisor clusters' answers and parameters. Remotes may extend them at any time, so unknown
// words are kept; the words here are those known today. Some look misspelt and are right as they stand.
#pragma once
#include "schema/enumeration.hpp"

namespace vxq {

// Describes a member whose cluster takes this word where none is given:
//   field<&QemuSettings::bios>("The firmware.", by_default<QemuConfigBios>("seabios"))
template <class Enum>
constexpr schema::StringSchema by_default(typename Enum::KnownWord word) {
  // Starts from a copy of the schema that the enumeration's own codec gives, so the known words
  // need not be listed a second time. The result of `as` is dereferenced without a test, so Enum
  // must be a type whose schema is a StringSchema. The type of the parameter depends on Enum,
  // which therefore can't be deduced from the word: callers spell it out, as in
  // by_default<FirewallLogLevel>("nolog"). The keyword `template` is needed because the type of
  // the expression before it depends on Enum.
  schema::StringSchema words = *schema::ValueCodec<Enum>::schema("").template as<schema::StringSchema>();
  // The default is the one thing that changes; the rest of the schema stays as the codec gave it.
  // It describes what the cluster does and is not a value to decode: with "nolog" as the default
  // of log_level_in, an answer without that key still leaves the optional empty, and code that
  // needs the level in force has to take "nolog" itself. A default differs between fields of the
  // same enumeration, so it is given where the field is described and not in the alias.
  words.default_value = word.text;
  // Returned by value, so a caller may keep the result in a constexpr constant and share it
  // between fields, as kLogLevel in firewall.cpp does for nodes, guests and rules. The description
  // of a field is the first argument of `field`, next to this schema, which is why one schema can
  // serve fields with different texts. When the result initialises a constexpr object, a mistake
  // made here stops the build and not the running program.
  return words;
}

using AptUpdateInfoArch =
    schema::OpenEnum<"AptUpdateInfoArch", "armhf", "arm64", "amd64", "ppc64el", "risc64", "s390x", "all">;
using CephConfigDbEntryLevel = schema::OpenEnum<"CephConfigDbEntryLevel", "basic", "advanced", "dev">;
using CephFlagInfoName = schema::OpenEnum<"CephFlagInfoName", "nobackfill", "nodeep-scrub", "nodown", "noin", "noout",
                                          "norebalance", "norecover", "noscrub", "notieragent", "noup", "pause">;
using CephOsdMetadataDevicesDevice = schema::OpenEnum<"CephOsdMetadataDevicesDevice", "block", "db", "wal">;
using CephPoolType = schema::OpenEnum<"CephPoolType", "replicated", "erasure", "unknown">;
using ClusterCephMetadataScope = schema::OpenEnum<"ClusterCephMetadataScope", "all", "versions">;
using ClusterFirewallRefsType = schema::OpenEnum<"ClusterFirewallRefsType", "alias", "ipset">;
using ClusterMetricsDataType = schema::OpenEnum<"ClusterMetricsDataType", "gauge", "counter", "derive">;
using ClusterNodeIndexResponseStatus =
    schema::OpenEnum<"ClusterNodeIndexResponseStatus", "unknown", "online", "offline">;
using ClusterNodeStatusType = schema::OpenEnum<"ClusterNodeStatusType", "cluster", "node">;
using ClusterOptionsCrsHa = schema::OpenEnum<"ClusterOptionsCrsHa", "basic", "static", "dynamic">;
using ClusterOptionsCrsHaAutoRebalanceMethod =
    schema::OpenEnum<"ClusterOptionsCrsHaAutoRebalanceMethod", "bruteforce", "topsis">;
using ClusterOptionsFencing = schema::OpenEnum<"ClusterOptionsFencing", "watchdog", "hardware", "both">;
using ClusterOptionsHaShutdownPolicy =
    schema::OpenEnum<"ClusterOptionsHaShutdownPolicy", "freeze", "failover", "conditional", "migrate">;
using ClusterOptionsLanguage = schema::OpenEnum<"ClusterOptionsLanguage", "ar", "ca", "da", "de", "en", "es", "eu",
                                                "fa", "fr", "hr", "he", "it", "ja", "ka", "kr", "nb", "nl", "nn", "pl",
                                                "pt_BR", "ru", "sl", "sv", "tr", "ukr", "zh_CN", "zh_TW">;
using ClusterOptionsNotifyFencing = schema::OpenEnum<"ClusterOptionsNotifyFencing", "always", "never">;
using ClusterOptionsNotifyPackageUpdates =
    schema::OpenEnum<"ClusterOptionsNotifyPackageUpdates", "auto", "always", "never">;
using ClusterOptionsTagStyleOrdering = schema::OpenEnum<"ClusterOptionsTagStyleOrdering", "config", "alphabetical">;
using ClusterOptionsTagStyleShape = schema::OpenEnum<"ClusterOptionsTagStyleShape", "full", "circle", "dense", "none">;
using ClusterOptionsUserTagAccessUserAllow =
    schema::OpenEnum<"ClusterOptionsUserTagAccessUserAllow", "none", "list", "existing", "free">;
using ClusterResourceHostArch = schema::OpenEnum<"ClusterResourceHostArch", "x86_64", "aarch64">;
using ClusterResourceKind = schema::OpenEnum<"ClusterResourceKind", "vm", "storage", "node", "sdn">;
using ClusterResourceNetworkType = schema::OpenEnum<"ClusterResourceNetworkType", "fabric", "zone">;
using ClusterResourceType =
    schema::OpenEnum<"ClusterResourceType", "node", "storage", "pool", "qemu", "lxc", "openvz", "sdn", "network">;
using CreateCephPoolApplication = schema::OpenEnum<"CreateCephPoolApplication", "rbd", "cephfs", "rgw">;
using CreateCephPoolPgAutoscaleMode = schema::OpenEnum<"CreateCephPoolPgAutoscaleMode", "on", "off", "warn">;
using FirewallFWPolicy = schema::OpenEnum<"FirewallFWPolicy", "ACCEPT", "DROP">;
using FirewallIOPolicy = schema::OpenEnum<"FirewallIOPolicy", "ACCEPT", "DROP", "REJECT">;
using FirewallLogLevel = schema::OpenEnum<"FirewallLogLevel", "emerg", "alert", "crit", "err", "warning", "notice",
                                          "info", "debug", "nolog">;
using GetCephCmdSafetyAction = schema::OpenEnum<"GetCephCmdSafetyAction", "stop", "destroy">;
using GetCephCmdSafetyService = schema::OpenEnum<"GetCephCmdSafetyService", "osd", "mon", "mds">;
using InstalledPackageCurrentState = schema::OpenEnum<"InstalledPackageCurrentState", "Installed", "NotInstalled",
                                                      "UnPacked", "HalfConfigured", "HalfInstalled", "ConfigFiles">;
using IsRunning = schema::OpenEnum<"IsRunning", "running", "stopped">;
using ListControllersType = schema::OpenEnum<"ListControllersType", "bgp", "evpn", "faucet", "isis">;
using ListNetworksType =
    schema::OpenEnum<"ListNetworksType", "bridge", "bond", "eth", "alias", "vlan", "fabric", "OVSBridge", "OVSBond",
                     "OVSPort", "OVSIntPort", "vnet", "any_bridge", "any_local_bridge", "include_sdn">;
using ListRealmTfa = schema::OpenEnum<"ListRealmTfa", "yubico", "oath">;
using ListTasksSource = schema::OpenEnum<"ListTasksSource", "archive", "active", "all">;
using ListZonesType = schema::OpenEnum<"ListZonesType", "evpn", "faucet", "qinq", "simple", "vlan", "vxlan">;
using LxcConfigArch = schema::OpenEnum<"LxcConfigArch", "amd64", "i386", "arm64", "armhf", "riscv32", "riscv64">;
using LxcConfigCmode = schema::OpenEnum<"LxcConfigCmode", "shell", "console", "tty">;
using LxcConfigLock = schema::OpenEnum<"LxcConfigLock", "backup", "create", "destroyed", "disk", "fstrim", "migrate",
                                       "mounted", "rollback", "snapshot", "snapshot-delete">;
using LxcConfigOstype = schema::OpenEnum<"LxcConfigOstype", "debian", "devuan", "ubuntu", "centos", "fedora",
                                         "opensuse", "archlinux", "alpine", "gentoo", "nixos", "unmanaged">;
using NetworkInterfaceBondMode =
    schema::OpenEnum<"NetworkInterfaceBondMode", "balance-rr", "active-backup", "balance-xor", "broadcast", "802.3ad",
                     "balance-tlb", "balance-alb", "balance-slb", "lacp-balance-slb", "lacp-balance-tcp">;
using NetworkInterfaceBondXmitHashPolicy =
    schema::OpenEnum<"NetworkInterfaceBondXmitHashPolicy", "layer2", "layer2+3", "layer3+4">;
using NetworkInterfaceFamilies = schema::OpenEnum<"NetworkInterfaceFamilies", "inet", "inet6">;
using NetworkInterfaceMethod =
    schema::OpenEnum<"NetworkInterfaceMethod", "loopback", "dhcp", "manual", "static", "auto">;
using NetworkInterfaceType =
    schema::OpenEnum<"NetworkInterfaceType", "bridge", "bond", "eth", "alias", "vlan", "fabric", "OVSBridge", "OVSBond",
                     "OVSPort", "OVSIntPort", "vnet", "unknown">;
using NetworkInterfaceVlanProtocol = schema::OpenEnum<"NetworkInterfaceVlanProtocol", "802.1ad", "802.1q">;
using NodeConfigProperty = schema::OpenEnum<"NodeConfigProperty", "acme", "acmedomain0", "acmedomain1", "acmedomain2",
                                            "acmedomain3", "acmedomain4", "acmedomain5", "ballooning-target",
                                            "description", "location", "startall-onboot-delay", "wakeonlan">;
using NodeStatusBootInfoMode = schema::OpenEnum<"NodeStatusBootInfoMode", "efi", "legacy-bios">;
using NodeSubscriptionInfoStatus =
    schema::OpenEnum<"NodeSubscriptionInfoStatus", "new", "notfound", "active", "invalid", "expired", "suspended">;
using OpenNodeTermproxyCmd = schema::OpenEnum<"OpenNodeTermproxyCmd", "ceph_install", "login", "upgrade">;
using QemuConfigBios = schema::OpenEnum<"QemuConfigBios", "seabios", "ovmf">;
using QemuConfigCitype = schema::OpenEnum<"QemuConfigCitype", "configdrive2", "nocloud", "opennebula">;
using QemuConfigHugepages = schema::OpenEnum<"QemuConfigHugepages", "any", "2", "1024">;
using QemuConfigKeyboard =
    schema::OpenEnum<"QemuConfigKeyboard", "de", "de-ch", "da", "en-gb", "en-us", "es", "fi", "fr", "fr-be", "fr-ca",
                     "fr-ch", "hu", "is", "it", "ja", "lt", "mk", "nl", "no", "pl", "pt", "pt-br", "sv", "sl", "tr">;
using QemuConfigLock = schema::OpenEnum<"QemuConfigLock", "backup", "clone", "create", "migrate", "rollback",
                                        "snapshot", "snapshot-delete", "suspending", "suspended">;
using QemuConfigOstype = schema::OpenEnum<"QemuConfigOstype", "other", "wxp", "w2k", "w2k3", "w2k8", "wvista", "win7",
                                          "win8", "win10", "win11", "l24", "l26", "solaris">;
using QemuConfigScsihw = schema::OpenEnum<"QemuConfigScsihw", "lsi", "lsi53c810", "virtio-scsi-pci",
                                          "virtio-scsi-single", "megasas", "pvscsi">;
using QemuConfigVgaClipboard = schema::OpenEnum<"QemuConfigVgaClipboard", "vnc">;
using QemuMigratePreconditionsNotAllowedNodesBlockingHaResourcesCause =
    schema::OpenEnum<"QemuMigratePreconditionsNotAllowedNodesBlockingHaResourcesCause", "node-affinity",
                     "resource-affinity">;
using QemuMoveDiskFormat = schema::OpenEnum<"QemuMoveDiskFormat", "raw", "qcow2", "vmdk">;
using SdnControllerBgpMode = schema::OpenEnum<"SdnControllerBgpMode", "auto", "external", "internal">;
using SdnObjectState = schema::OpenEnum<"SdnObjectState", "new", "deleted", "changed">;
using SdnVnetType = schema::OpenEnum<"SdnVnetType", "vnet">;
using SdnZoneDhcp = schema::OpenEnum<"SdnZoneDhcp", "dnsmasq">;
using StartQemuMigrationType = schema::OpenEnum<"StartQemuMigrationType", "secure", "insecure">;
using StorageContent =
    schema::OpenEnum<"StorageContent", "backup", "images", "import", "iso", "none", "rootdir", "snippets", "vztmpl">;
using StorageInfoFormatsDefault = schema::OpenEnum<"StorageInfoFormatsDefault", "qcow2", "raw", "subvol", "vmdk">;
using VerifyState = schema::OpenEnum<"VerifyState", "ok", "failed">;
using VersionResponseConsole = schema::OpenEnum<"VersionResponseConsole", "applet", "vv", "html5", "xtermjs">;

}  // namespace vxq

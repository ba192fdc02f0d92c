// The answer that an installer gets: everything that it would otherwise ask a person.
#pragma once
#include "installer/filesystem.hpp"
#include "installer/locale.hpp"
#include "installer/system_info.hpp"

namespace installer {

enum class FqdnSource : std::uint8_t { from_dhcp };
constexpr auto words(FqdnSource) {
  return schema::enumeration({{"from-dhcp", "Use the FQDN as provided by the DHCP server, if any."}});
}

struct FqdnFromSource {
  FqdnSource source = {};
  std::optional<std::string> domain;

  static constexpr schema::RecordOptions options{
      .description = "Extended configuration for retrieving the FQDN from external sources."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&FqdnFromSource::source>("Describes the source to retrieve the FQDN of the installation."),
                  field<&FqdnFromSource::domain>("Domain to use if none is received via DHCP.").null_when_unset()};
  }
};

// The name itself, or where to get it.
struct FqdnSetting : std::variant<FqdnFromSource, std::string> {
  using variant::variant;
};

}  // namespace installer

template <>
struct schema::ValueCodec<installer::FqdnSetting> {
  static constexpr Schema kType{StringSchema{.description = "A string or an object"}};
  static constexpr Schema kSimple{StringSchema{.description = "Plain FQDN"}};
  static constexpr std::array kVariants{OneOfVariant{"from-dhcp", schema_of<installer::FqdnFromSource>()},
                                        OneOfVariant{"simple", &kSimple}};

  static constexpr Schema schema(std::string_view description) {
    return {OneOfSchema{description, {"type", false, &kType}, kVariants}};
  }
  static void read(json::Reader& in, const json::Token& token, installer::FqdnSetting& value) {
    if (token.kind == json::Token::string)
      value = std::string(token.text);
    else
      ValueCodec<installer::FqdnFromSource>::read(in, token, value.emplace<installer::FqdnFromSource>());
  }
  static void write(json::Writer& out, const installer::FqdnSetting& value) {
    if (const auto* name = std::get_if<std::string>(&value))
      out.value(std::string_view(*name));
    else
      ValueCodec<installer::FqdnFromSource>::write(out, std::get<installer::FqdnFromSource>(value));
  }
};

namespace installer {

struct GlobalConfig {
  std::string country;
  FqdnSetting fqdn;
  KeyboardLayout keyboard = {};
  std::string mailto, timezone;
  std::optional<std::string> root_password, root_password_hashed;
  bool reboot_on_error = false;
  RebootMode reboot_mode = {};
  std::vector<std::string> root_ssh_keys;

  static constexpr schema::RecordOptions options{
      .description = "General target system options for setting up the system in an automated installation."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&GlobalConfig::country>("Country to use for apt mirrors."),
        field<&GlobalConfig::fqdn>("Either a FQDN as string or an object describing the retrieval method."),
        field<&GlobalConfig::keyboard>("Keyboard layout of the system."),
        field<&GlobalConfig::mailto>("Mail address for `root@pam`."),
        field<&GlobalConfig::timezone>("Timezone to set on the new system."),
        field<&GlobalConfig::root_password>("Password to set for the `root` PAM account in plain text. Mutual "
                                            "exclusive with the `root-password-hashed` option."),
        field<&GlobalConfig::root_password_hashed>(
            "Password to set for the `root` PAM account as hash, created using "
            "e.g. mkpasswd(8). Mutual exclusive with the `root-password` option."),
        field<&GlobalConfig::reboot_on_error>(
            "Whether to reboot the machine if an error occurred during the installation."),
        field<&GlobalConfig::reboot_mode>("Action to take after the installation completed successfully."),
        field<&GlobalConfig::root_ssh_keys>("Public SSH keys to set up for the `root` PAM account.")};
  }
};

struct InterfaceNamePinning {
  bool enabled = false;
  Texts mapping;

  static constexpr schema::RecordOptions options{
      .description =
          "Options controlling the behaviour of the network interface pinning (by creating appropriate "
          "systemd.link files) during the installation."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&InterfaceNamePinning::enabled>("Whether interfaces should be pinned during the installation."),
                  field<&InterfaceNamePinning::mapping>("Maps MAC address to custom name").defaulted().unless_empty()};
  }
};

struct NetworkFromDhcp {
  std::optional<InterfaceNamePinning> interface_name_pinning;

  static constexpr schema::RecordOptions options{.description =
                                                     "Use the network configuration received from the DHCP server."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&NetworkFromDhcp::interface_name_pinning>()};
  }
};

struct NetworkFromAnswer {
  Cidr cidr;
  IpAddress dns, gateway;
  Texts filter;
  std::optional<InterfaceNamePinning> interface_name_pinning;

  static constexpr schema::RecordOptions options{.description = "Static network configuration given by the user."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        members<&NetworkFromAnswer::cidr, &NetworkFromAnswer::dns, &NetworkFromAnswer::gateway>,
        field<&NetworkFromAnswer::filter>("Filter for network devices, to select a specific management interface.")
            .defaulted()
            .unless_empty(),
        field<&NetworkFromAnswer::interface_name_pinning>()};
  }
};

using AnswerNetworkConfig = std::variant<NetworkFromDhcp, NetworkFromAnswer>;

}  // namespace installer

template <>
struct schema::describe<installer::AnswerNetworkConfig> {
  static constexpr Union tagged{"AnswerNetworkConfig", "source",
                                std::array{EnumValueEntry{"from-dhcp"}, EnumValueEntry{"from-answer"}},
                                "Network configuration to set up inside the target installation. It can either be "
                                "given statically or taken from the DHCP lease.",
                                "Type of the object."};
};

namespace installer {

struct DiskSetup {
  FilesystemType filesystem = {};
  std::vector<std::string> disk_list;
  Texts filter;
  std::optional<FilterMatch> filter_match;
  std::optional<ZfsOptions> zfs;
  std::optional<LvmOptions> lvm;
  std::optional<BtrfsOptions> btrfs;

  static constexpr schema::RecordOptions options{.description = "Disk configuration for the target installation."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&DiskSetup::filesystem>("Available filesystem during installation."),
                  field<&DiskSetup::disk_list>("Disk name list."),
                  field<&DiskSetup::filter>("Filter against udev properties to select the disks for the installation, "
                                            "to allow dynamic selection of disks."),
                  field<&DiskSetup::filter_match>("Whether the associated filters must all match for a device or if "
                                                  "any one is enough."),
                  members<&DiskSetup::zfs, &DiskSetup::lvm, &DiskSetup::btrfs>};
  }
};

// Where the installed host reports, and what proves that it may.
struct PostInstallationWebhook {
  std::string url;
  std::optional<std::string> cert_fingerprint, auth_token;

  static constexpr schema::RecordOptions options{
      .description =
          "Configuration for the post-installation hook, which runs after an installation has completed "
          "successfully."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&PostInstallationWebhook::url>("URL to send a POST request to"),
                  field<&PostInstallationWebhook::cert_fingerprint>(
                      "SHA256 cert fingerprint if certificate pinning should be used."),
                  field<&PostInstallationWebhook::auth_token>(
                      "Optional opaque authentication token. The post-hook executor sends this back to the configured "
                      "URL as a top-level \"token\" field so the receiving side can authenticate the callback.")};
  }
};

enum class FirstBootSource : std::uint8_t { from_url, from_iso };
constexpr auto words(FirstBootSource) {
  return schema::enumeration({{"from-url", "Fetch the executable file from an URL, specified in the parent."},
                              {"from-iso", "The executable file lies at a known location on the ISO."}});
}

enum class FirstBootOrdering : std::uint8_t { before_network, network_online, fully_up };
constexpr auto words(FirstBootOrdering) {
  return schema::enumeration(
      {{"before-network", "Needed for bringing up the network itself, runs before any networking is attempted."},
       {"network-online", "Network needs to be already online, runs after networking was brought up."},
       {"fully-up", "Runs after the system has successfully booted up completely."}});
}

// Installers know it; answers of this console have none.
struct FirstBootConfig {
  FirstBootSource source = {};
  FirstBootOrdering ordering = {};
  std::optional<std::string> url, cert_fingerprint;

  static constexpr schema::RecordOptions options{
      .description =
          "Describes from where to fetch the first-boot hook script, either being baked into the ISO or from "
          "a URL."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&FirstBootConfig::source>("Where the first-boot hook script comes from."),
                  field<&FirstBootConfig::ordering>("When the `quorvex-first-boot` systemd service runs."),
                  field<&FirstBootConfig::url>("Address of the script, if it comes from one."),
                  field<&FirstBootConfig::cert_fingerprint>("SHA256 cert fingerprint of that address.")};
  }
};

struct Answer {
  GlobalConfig global;
  AnswerNetworkConfig network;
  DiskSetup disk_setup;
  std::optional<PostInstallationWebhook> post_installation_webhook;
  std::optional<FirstBootConfig> first_boot;

  static constexpr schema::RecordOptions options{
      .description = "Top-level answer file structure, describing all possible options for an automated installation."};
  static constexpr auto fields() {
    using namespace schema;
    return members<&Answer::global, &Answer::network, &Answer::disk_setup, &Answer::post_installation_webhook,
                   &Answer::first_boot>;
  }
};

}  // namespace installer

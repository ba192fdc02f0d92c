// What operators prepare for a class of machines: who may ask for it, which machines it is meant for, and what goes
// into their answers.
#pragma once
#include "installer/filesystem.hpp"
#include "installer/locale.hpp"
#include "installer/system_info.hpp"
#include "zek-api-types/schemas.hpp"

namespace installer {

using Counters = std::map<std::string, std::int32_t>;

inline constexpr schema::StringSchema kTokenId{
    .description = "API Token name", .min_length = 3, .max_length = 64, .format = &schema::identifier_pattern};
inline constexpr schema::Schema kTokenIds{kTokenId};
inline constexpr schema::Schema kPublicKey{schema::StringSchema{.description = "SSH public key."}};
inline constexpr schema::Schema kBlockDevices{
    schema::StringSchema{.description = "Block device name (/sys/block/<name>).",
                         .min_length = 3,
                         .max_length = 64,
                         .format = &schema::block_device_pattern}};

// A map or a union that is written as one text in the file.
template <class T>
inline constexpr schema::Codec one_text_codec{
    [](json::Reader& in, const json::Token& token, void* value) {
      schema::PropertyString<T> text;
      schema::ValueCodec<schema::PropertyString<T>>::read(in, token, text);
      *static_cast<T*>(value) = std::move(static_cast<T&>(text));
    },
    [](json::Writer& out, std::string_view name, const void* member, schema::Filling least) {
      const schema::PropertyString<T> text{*static_cast<const T*>(member)};
      schema::codec<schema::PropertyString<T>>.write_member(out, name, &text, least);
    },
    schema::codec<T>.copy};

template <bool InFile, auto Member>
constexpr auto structured_field(std::string_view description) {
  using Type = typename schema::MemberOf<decltype(Member)>::type;
  if constexpr (InFile)
    return schema::bare_field<Member>(schema::ValueCodec<schema::PropertyString<Type>>::schema(description), nullptr,
                                      &one_text_codec<Type>);
  else
    return schema::field<Member>(description);
}

// In `fqdn`, `mailto`, `cidr`, `gateway` and `dns` stand templates, which are filled for each machine.
struct PreparedConfig {
  std::string id;
  std::vector<std::string> authorized_tokens;
  bool is_default = false;
  Texts target_filter;  // JSON pointers into SystemInfo, and patterns for the texts found there
  std::string country, fqdn;
  bool use_dhcp_fqdn = false;
  KeyboardLayout keyboard = {};
  std::string mailto, timezone;
  std::optional<std::string> root_password_hashed;
  bool reboot_on_error = false;
  RebootMode reboot_mode = {};
  std::vector<std::string> root_ssh_keys;
  bool use_dhcp_network = false;
  std::optional<std::string> cidr, gateway, dns;
  Texts netdev_filter;
  bool netif_name_pinning_enabled = false;
  FilesystemOptions filesystem;
  DiskSelectionMode disk_mode = {};
  std::vector<std::string> disk_list;
  Texts disk_filter;
  std::optional<FilterMatch> disk_filter_match;
  std::optional<std::string> post_hook_base_url, post_hook_cert_fp;
  Counters template_counters;

  static constexpr schema::StringSchema kId{
      .description = "ID of prepared configuration for automated installations.", .min_length = 3, .max_length = 64};

  static constexpr schema::RecordOptions options{
      .description =
          "Configuration describing an automated installation. The members `fqdn`, `mailto`, `cidr`, "
          "`gateway` and `dns` support simple templating."};

  // In the file, each map and the filesystem are one line of text.
  template <bool InFile>
  static constexpr auto table() {
    using namespace schema;
    using T = PreparedConfig;
    return Fields{
        field<&T::id>(kId).fixed(),
        field<&T::authorized_tokens>("List of token IDs that are authorized to retrieve this answer.",
                                     ArraySchema{.items = &kTokenIds})
            .defaulted()
            .unless_empty()
            .undeletable(),
        field<&T::is_default>("Whether this is the default answer. There can only ever be one default answer.")
            .defaulted()
            .undeletable(),
        structured_field<InFile, &T::target_filter>("Machines that get this answer: JSON pointers into their system "
                                                    "information, and glob patterns that the texts "
                                                    "there must match. A default answer needs none.")
            .named("target-filter")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete all target filters"),
        field<&T::country>(kCountry),
        field<&T::fqdn>("Host name with its domain, unless DHCP gives it."),
        field<&T::use_dhcp_fqdn>("Whether to use the FQDN from the DHCP lease or the user-provided one."),
        field<&T::keyboard>("Keyboard layout of the system."),
        field<&T::mailto>(
            "E-Mail Address.",
            StringSchema{.min_length = 2, .max_length = InFile ? 256 : 64, .format = &single_line_pattern}),
        field<&T::timezone>("Timezone to set on the new system."),
        field<&T::root_password_hashed>("Pre-hashed password to set for the `root` PAM account.")
            .secret()
            .undeletable(),
        field<&T::reboot_on_error>("Whether to reboot the machine if an error occurred during the installation."),
        field<&T::reboot_mode>("Action to take after the installation completed successfully."),
        field<&T::root_ssh_keys>("List of public SSH keys to set up for the `root` PAM account.",
                                 ArraySchema{.items = &kPublicKey})
            .defaulted()
            .unless_empty()
            .when_deleted("Delete all `root` user public ssh keys."),
        field<&T::use_dhcp_network>("Whether to use the network configuration from the DHCP lease or not."),
        field<&T::cidr>("IP address and netmask if not using DHCP.").undeletable(),
        field<&T::gateway>("Gateway if not using DHCP.").undeletable(),
        field<&T::dns>("DNS server address if not using DHCP.").undeletable(),
        structured_field<InFile, &T::netdev_filter>(
            "Filter for network devices, to select a specific management interface.")
            .named("netdev-filter")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete all udev property filters for the management network device"),
        field<&T::netif_name_pinning_enabled>("Whether to enable network interface name pinning."),
        structured_field<InFile, &T::filesystem>("Filesystem-specific options to set on the root disk."),
        field<&T::disk_mode>("Whether to use the fixed disk list or select disks dynamically by udev filters."),
        field<&T::disk_list>("List of raw disk identifiers to use for the root filesystem.",
                             ArraySchema{.items = &kBlockDevices})
            .defaulted()
            .unless_empty()
            .undeletable(),
        structured_field<InFile, &T::disk_filter>("Udev properties of the disks to install on, with glob patterns.")
            .named("disk-filter")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete all udev property filters for disks"),
        field<&T::disk_filter_match>("Whether a disk must match all filters, or any one is enough.").undeletable(),
        field<&T::post_hook_base_url>("HTTP(s) url with optional port.", StringSchema{.format = &url_pattern})
            .when_deleted("Delete the post-installation notification base url."),
        field<&T::post_hook_cert_fp>("X509 certificate fingerprint (sha256).",
                                     StringSchema{.format = &fingerprint_pattern})
            .when_deleted("Delete the post-installation notification certificate fingerprint."),
        structured_field<InFile, &T::template_counters>("Key-value pairs of (auto-incrementing) counters.")
            .named("template-counters")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete all templating counters."),
    };
  }
  static constexpr auto fields() { return table<false>(); }
};

// The same as it stands in its file.
struct StoredConfig : PreparedConfig {
  static constexpr schema::RecordOptions options = PreparedConfig::options;
  static constexpr auto fields() { return table<true>(); }
};

}  // namespace installer

#include "installer/rendering.hpp"

#include <re2/re2.h>

#include "templates/answer_grammar.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace installer {
namespace {

// Knows *, ?, [a-z] and [!a-z], over characters. A pattern without the end of a set matches nothing.
bool matches(std::string_view glob, const std::string& text) {
  std::string pattern;
  for (std::size_t i = 0; i < glob.size(); ++i) {
    if (glob[i] == '*') {
      pattern += ".*";
    } else if (glob[i] == '?') {
      pattern += '.';
    } else if (glob[i] == '[') {
      const bool is_negated = glob.substr(i + 1).starts_with('!');
      const std::size_t start = i + 1 + is_negated, end = glob.find(']', start + 1);
      if (end == glob.npos) return false;
      pattern += is_negated ? "[^" : "[";
      for (char c : glob.substr(start, end - start)) {
        if (std::string_view("\\[]^").contains(c)) pattern += '\\';
        pattern += c;
      }
      pattern += ']';
      i = end;
    } else {
      pattern += re2::RE2::QuoteMeta({&glob[i], 1});
    }
  }
  re2::RE2::Options options;
  options.set_dot_nl(true);
  options.set_log_errors(false);
  const re2::RE2 compiled(pattern, options);
  return compiled.ok() && re2::RE2::FullMatch(text, compiled);
}

std::string render(std::string_view name, const std::string& text, const JsonValue& context) {
  std::string rendered;
  try {
    rendered = templates::parse_answer(text).render(context);
  } catch (const std::exception& error) {
    throw Error("template '{}': {}", name, error.what());
  }
  if (text::has_control_character(rendered)) throw Error("rendered '{}' contains control characters", name);
  return rendered;
}

template <class T>
T render_address(std::string_view name, std::string_view kind, const std::string& text, const JsonValue& context) {
  const std::string rendered = render(name, text, context);
  try {
    return T::parse(rendered);
  } catch (const Error&) {
    throw with_context(fmt::format("rendered '{}' is not a valid {}: {}", name, kind, rendered));
  }
}

AnswerNetworkConfig render_network(const PreparedConfig& config, const JsonValue& context) {
  std::optional<InterfaceNamePinning> pinning;
  if (config.netif_name_pinning_enabled) pinning = {.enabled = true, .mapping = {}};
  if (config.use_dhcp_network) return NetworkFromDhcp{pinning};
  NetworkFromAnswer network{
      .cidr = {}, .dns = {}, .gateway = {}, .filter = config.netdev_filter, .interface_name_pinning = pinning};
  if (!config.cidr) throw Error("no host address");
  network.cidr = render_address<Cidr>("cidr", "CIDR", *config.cidr, context);
  if (!config.dns) throw Error("no DNS server address");
  network.dns = render_address<IpAddress>("dns", "IP address", *config.dns, context);
  if (!config.gateway) throw Error("no gateway address");
  network.gateway = render_address<IpAddress>("gateway", "IP address", *config.gateway, context);
  return network;
}

DiskSetup disk_setup(const PreparedConfig& config) {
  DiskSetup setup{.filesystem = static_cast<FilesystemType>(config.filesystem.index()),
                  .filter_match = config.disk_filter_match};
  if (config.disk_mode == DiskSelectionMode::fixed)
    setup.disk_list = config.disk_list;
  else
    setup.filter = config.disk_filter;
  struct {
    DiskSetup& setup;
    void operator()(const LvmOptions& options) const { setup.lvm = options; }
    void operator()(const ZfsOptions& options) const { setup.zfs = options; }
    void operator()(const BtrfsOptions& options) const { setup.btrfs = options; }
  } const take_options{setup};
  std::visit(take_options, config.filesystem);
  return setup;
}

}  // namespace

// Each is a pointer (RFC 6901) and a pattern for the text there.
bool fits(const Texts& target_filter, const JsonValue& info) {
  return std::ranges::all_of(target_filter, [&](const auto& filter) {
    try {
      const JsonValue& found = info.at(JsonValue::json_pointer(filter.first));
      return matches(filter.second, found.get_ref<const std::string&>());
    } catch (const JsonValue::exception&) {  // it leads nowhere, or to no text
      return false;
    }
  });
}

Answer render_answer(const PreparedConfig& config, JsonValue info) {
  for (const auto& [name, value] : config.template_counters) info[name] = value;
  Answer answer;
  if (!config.use_dhcp_fqdn) {
    std::string name = render("fqdn", config.fqdn, info);
    check_fqdn(name);
    answer.global.fqdn = std::move(name);
  }
  answer.global.country = config.country;
  answer.global.keyboard = config.keyboard;
  answer.global.mailto = render("mailto", config.mailto, info);
  answer.global.timezone = config.timezone;
  answer.global.root_password_hashed = config.root_password_hashed;
  answer.global.reboot_on_error = config.reboot_on_error;
  answer.global.reboot_mode = config.reboot_mode;
  answer.global.root_ssh_keys = config.root_ssh_keys;
  answer.network = render_network(config, info);
  answer.disk_setup = disk_setup(config);
  return answer;
}

void check_counters(const Counters& counters) {
  for (const auto& [name, value] : counters) {
    if (!zek::template_counter_pattern.matches(name))
      throw Error::http(400, "invalid template counter name: '{}'", name);
    if (value < 0) throw Error::http(400, "template counter '{}' must not be negative", name);
  }
}

void count_up(Counters& counters) {
  for (auto& [_, value] : counters)
    if (value < INT32_MAX) ++value;
}

}  // namespace installer

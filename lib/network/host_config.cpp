#include "network/host_config.hpp"

#include <unistd.h>

#include "config/config_file.hpp"
#include "network/interfaces_file.hpp"
#include "network/rules.hpp"
#include "sys/command.hpp"
#include "sys/read.hpp"
#include "text/system_error.hpp"

namespace network {
namespace {

constexpr const char* kBaseFile = "/etc/network/interfaces.new.base";  // digest of the file that the changes began with
constexpr sys::CreateOptions kOptions{.mode = 0644, .owner = 0, .group = 0};

std::optional<std::string> read_if_exists(const char* path) {
  try {
    return sys::read_file_if_exists(path);
  } catch (const Error& error) {
    throw Error("unable to read '{}' - {}", path, error.message());
  }
}

std::string read_live() { return read_if_exists(kInterfacesFile).value_or(""); }

sys::FileLockGuard lock_network_config() {
  return sys::open_file_locked("/var/lock/vxq-network.lck", std::chrono::seconds(10), sys::LockKind::kExclusive,
                               sys::get_api_rw_create_options());
}

void remove_if_exists(const char* path) {
  if (::unlink(path) != 0 && errno != ENOENT)
    throw Error("unable to remove '{}' - {}", path, text::system_error(errno));
}

std::string run(const sys::Command& command) {
  sys::CommandOutput output = sys::execute(command);
  try {
    sys::check_command_output(output, command.accepts);
  } catch (const Error& error) {
    throw Error("{} failed: {}", command.arguments.front(), error.message());
  }
  return std::move(output.output);
}

}  // namespace

CurrentConfig read_network_config() {
  const auto pending = read_if_exists(kPendingFile);
  const std::string text = pending ? *pending : read_live();
  return {parse_interfaces(text, read_link_table()), sys::sha256_hex(text)};
}

void edit_network_config(const std::optional<std::string>& digest, const std::function<void(NetworkConfig&)>& change) {
  const auto guard = lock_network_config();
  const bool is_first = !read_if_exists(kPendingFile);
  CurrentConfig current = read_network_config();
  config::check_digest(digest, current.digest);
  change(current.config);
  check_config(current.config);
  if (is_first) sys::replace_file_atomically(kBaseFile, current.digest, kOptions, true);
  sys::replace_file_atomically(kPendingFile, write_interfaces(current.config), kOptions, true);
}

std::string network_config_changes() {
  if (::access(kPendingFile, F_OK) != 0) return "";
  return run({.arguments = {"diff", "-b", "-u", "-N", kInterfacesFile, kPendingFile},
              .accepts = [](int code) { return code == 1; }});
}

bool apply_network_config() {
  const auto guard = lock_network_config();
  const auto base = read_if_exists(kBaseFile);
  if (!read_if_exists(kPendingFile)) return false;
  if (base && *base != sys::sha256_hex(read_live()))
    throw Error("'{}' was changed by somebody else after the first pending change - revert the pending changes first",
                kInterfacesFile);
  if (::rename(kPendingFile, kInterfacesFile) != 0)
    throw Error("unable to replace '{}' - {}", kInterfacesFile, text::system_error(errno));
  remove_if_exists(kBaseFile);
  return true;
}

bool revert_network_config() {
  const auto guard = lock_network_config();
  const bool pending = ::access(kPendingFile, F_OK) == 0;
  remove_if_exists(kPendingFile);
  remove_if_exists(kBaseFile);
  return pending;
}

void check_ifupdown2_installed() {
  if (::access("/usr/share/ifupdown2", F_OK) != 0) throw Error("ifupdown2 is not installed.");
}

void network_reload(std::function<bool()> is_given_up) {
  run({.arguments = {"ifreload", "-a"}, .is_given_up = std::move(is_given_up)});
}

}  // namespace network

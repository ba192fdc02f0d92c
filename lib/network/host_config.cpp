/*
 * Reads, edits, applies and reverts the interfaces file, and has ifupdown2 bring the running
 * interfaces into line with it. The first edit stores the digest of the live file beside the
 * pending copy, and applying compares the two before the copy is renamed over the live file.
 * Editing, applying and reverting take the same lock file, while reading and reloading go without
 * it. Applying changes only the file; the interfaces follow with network_reload.
 */
#include "network/host_config.hpp"

#include <fcntl.h>
#include <filesystem>
#include <linux/fs.h>
#include <mutex>
#include <sys/stat.h>
#include <thread>

#include "config/config_file.hpp"
#include "json/reader.hpp"
#include "network/interfaces_file.hpp"
#include "network/rules.hpp"
#include "sys/command.hpp"
#include "sys/read.hpp"
#include "text/system_error.hpp"

namespace network {
namespace {

constexpr const char* kBaseFile = "/etc/network/interfaces.new.base";  // digest of the file that the changes began with
constexpr const char* kLockFile = "/var/lock/vxq-network.lck";

// As the file that they are to replace: it may hold passwords.
sys::CreateOptions file_options() {
  struct stat live;
  if (::stat(kInterfacesFile, &live) != 0) return {.mode = 0644, .owner = 0, .group = 0};
  return {.mode = live.st_mode & 0777, .owner = live.st_uid, .group = live.st_gid};
}

std::optional<std::string> read_if_exists(const char* path) {
  try {
    return sys::read_file_if_exists(path);
  } catch (const Error& error) {
    throw Error("unable to read '{}' - {}", path, error.message());
  }
}

std::string read_live() { return read_if_exists(kInterfacesFile).value_or(""); }

// Uses lstat, so that a symbolic link is judged itself and not the file it leads to.
bool is_roots_alone(const char* path) {
  struct stat found;
  return ::lstat(path, &found) == 0 && found.st_uid == 0 && (found.st_mode & 077) == 0;
}

// Everybody may make files in the folder of the lock, and whoever can open one can hold it. Ours changes places with
// theirs at once, so that nobody is faster.
void replace_lock_file_of_others() {
  // Without it, two threads could both find a foreign file, and the second exchange would throw
  // out the lock file that the first thread had just put there and perhaps locked.
  static std::mutex one_at_a_time;
  const std::lock_guard turn(one_at_a_time);
  while (!is_roots_alone(kLockFile)) {
    sys::TemporaryFile ours(kLockFile, sys::get_priv_create_options());
    int error = 0;
    // An exchange needs both files, so ENOENT means that there is no lock file yet and ours can be
    // created. EEXIST then means that somebody else was faster, and the loop looks again at whose
    // file it is. After an exchange, our temporary path holds the foreign entry, which may be a
    // directory.
    if (::renameat2(AT_FDCWD, ours.path().c_str(), AT_FDCWD, kLockFile, RENAME_EXCHANGE) == 0)
      std::filesystem::remove_all(ours.path());
    else if (errno != ENOENT || (!ours.create(&error) && error != EEXIST))
      throw Error("unable to create '{}' - {}", kLockFile, text::system_error(error ? error : errno));
  }
}

sys::FileLockGuard lock_network_config() {
  replace_lock_file_of_others();
  return sys::open_file_locked(kLockFile, std::chrono::seconds(10), sys::LockKind::kExclusive,
                               sys::get_priv_create_options());
}

void remove_if_exists(const char* path) {
  if (::unlink(path) != 0 && errno != ENOENT)
    throw Error("unable to remove '{}' - {}", path, text::system_error(errno));
}

// `starter` is a command that starts the other one.
std::string run(sys::Command command, const std::vector<std::string>& starter = {}) {
  // Taken before the starter goes in front, so that an error names ifreload and not systemd-run.
  const std::string program = command.arguments.front();
  command.arguments.insert(command.arguments.begin(), starter.begin(), starter.end());
  sys::CommandOutput output = sys::execute(command);
  try {
    sys::check_command_output(output, command.accepts);
  } catch (const Error& error) {
    throw Error("{} failed: {}", program, error.message());
  }
  return std::move(output.output);
}

// A DHCP client that ifreload starts must outlive this daemon, with which all that is left of its service ends.
std::vector<std::string> beside_this_service() {
  // This directory exists only where systemd runs as the init system; elsewhere the command is
  // started directly.
  if (::access("/run/systemd/system", F_OK) != 0) return {};
  return {"systemd-run", "--quiet", "--scope"};
}

// Waits for others who are changing the network just now, but not for ever.
void reload(const std::vector<std::string>& command, const std::function<bool()>& is_given_up) {
  constexpr int kAnotherOneRuns = 89;
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
  bool must_wait;
  // Judges the exit code and notes on the side whether to try again. After the two minutes the
  // same code is no longer accepted, so run throws and the loop ends.
  const auto may_wait = [&](int code) {
    return must_wait = code == kAnotherOneRuns && std::chrono::steady_clock::now() < end;
  };
  do {
    // Set back for each round, or an earlier true would last where the exit code isn't put to
    // may_wait.
    must_wait = false;
    run({.arguments = command, .accepts = may_wait, .is_given_up = is_given_up}, beside_this_service());
    if (must_wait) std::this_thread::sleep_for(std::chrono::milliseconds(500));
  } while (must_wait);
}

// Some changes need more than a reload. Where ifupdown2 can't tell, as with a template's lines, there are none.
Differences differences_from(std::string_view text) {
  // An exit code of 1 is accepted because the answer is still to be parsed for the attributes that
  // fail.
  sys::Command command{.arguments = {"ifquery", "-c", "-o", "json"}, .accepts = [](int code) { return code == 1; }};
  const std::size_t options = command.arguments.size();
  for (const auto& [name, interface] : parse_interfaces(text, read_link_table()).as_read)
    if ((interface.autostart || interface.active) && interface.type != InterfaceType::alias)
      command.arguments.push_back(name);
  if (command.arguments.size() == options) return {};

  Differences differences;
  const std::string answer = run(command);
  if (answer.empty()) return {};
  for (const JsonValue& stanza : json::parse(answer)) {
    if (stanza.at("status") != "fail") continue;
    auto& attributes = differences[stanza.at("name")];
    // An attribute has either one state or a list of them; with "pass" and "fail" in a list, it
    // counts as different.
    for (const auto& [name, states] : stanza.at("config_status").items())
      if (states == "fail" || std::ranges::count(states, "fail")) attributes.insert(name);
  }
  return differences;
}

// ifupdown2 starts this DHCP client and no other, and takes an interface's addresses away before it finds none.
std::set<std::string> faults_on_host(const NetworkConfig& config) {
  std::set<std::string> faults = faults_of(config);
  if (::access("/sbin/dhclient", X_OK) == 0) return faults;
  for (const auto& [name, interface] : config.interfaces)
    if (interface.method == ConfigMethod::dhcp || interface.method6 == ConfigMethod::dhcp)
      faults.insert(fmt::format("interface '{}' - DHCP needs dhclient, which is not installed", name));
  return faults;
}

}  // namespace

CurrentConfig read_network_config() {
  const auto pending = read_if_exists(kPendingFile);
  // An empty pending file still counts as pending, as only its existence is asked.
  const std::string text = pending ? *pending : read_live();
  return {parse_interfaces(text, read_link_table()), sys::sha256_hex(text), (*file_options().mode & 04) == 0};
}

void edit_network_config(const std::optional<std::string>& digest, const std::function<void(NetworkConfig&)>& change) {
  const auto guard = lock_network_config();
  // Must be known before the pending copy is written. Only then is the digest read below that of
  // the live file, as kBaseFile needs it.
  const bool is_first = !read_if_exists(kPendingFile);
  CurrentConfig current = read_network_config();
  config::check_digest(digest, current.digest);
  // Compared by their text, so a configuration that has faults already can still be edited as long
  // as no other one is added.
  const std::set<std::string> known_faults = faults_on_host(current.config);
  change(current.config);
  for (const std::string& fault : faults_on_host(current.config))
    if (!known_faults.contains(fault)) throw Error("{}", fault);
  // The base goes first. If writing the pending copy then fails, the next edit is again the first
  // one and replaces the base; the other order could leave pending changes without a digest to
  // check.
  if (is_first) sys::replace_file_atomically(kBaseFile, current.digest, file_options(), true);
  sys::replace_file_atomically(kPendingFile, write_interfaces(current.config), file_options(), true);
}

std::string network_config_changes() {
  if (::access(kPendingFile, F_OK) != 0) return "";
  // diff ends with 1 where the files differ, which is no failure here. With -N, a missing
  // interfaces file is compared as an empty one.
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
  // Removed only after the rename, so that a failed one leaves the pending changes with their
  // digest for another try.
  remove_if_exists(kBaseFile);
  return true;
}

bool revert_network_config() {
  const auto guard = lock_network_config();
  // Asked before the files go, as the answer is what the caller gets.
  const bool pending = ::access(kPendingFile, F_OK) == 0;
  remove_if_exists(kPendingFile);
  remove_if_exists(kBaseFile);
  return pending;
}

void check_ifupdown2_installed() {
  if (::access("/usr/share/ifupdown2", F_OK) != 0) throw Error("ifupdown2 is not installed.");
}

Differences network_reload(const std::function<bool()>& is_given_up) {
  const std::string text = read_live();
  std::exception_ptr error;
  const std::vector<std::string> commands[] = {{"ifreload", "-a"}, {"ifreload", "--allow", "hotplug"}};
  // The second command runs even if the first one fails. The first error is kept and thrown after
  // both, and the interfaces are compared only if neither failed.
  for (const auto& command : commands) try {
      reload(command, is_given_up);
    } catch (const Error&) {
      if (!error) error = std::current_exception();
    }
  if (error) std::rethrow_exception(error);
  Differences found = differences_from(text);
  return read_live() == text ? found : Differences();  // or somebody else is bringing it further
}

}  // namespace network

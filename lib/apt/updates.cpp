/*
 * Keeps a JSON file of the packages that can be upgraded, together with the versions that were
 * already told of, and runs the apt-get commands around it. The state counts as current only while
 * its file is no older than APT's package cache and dpkg's status file, so storing stamps the file
 * with the time at which the lists were read. An update runs apt-get, reads the lists anew and
 * stores them, taking over the notified versions from the state before.
 */
#include "apt/updates.hpp"

#include <sys/stat.h>

#include "logging/log.hpp"
#include "sys/command.hpp"
#include "sys/file.hpp"
#include "sys/read.hpp"
#include "text/regex.hpp"
#include "text/system_error.hpp"

using namespace schema;

namespace apt {

static constexpr Fields kState{field<&PkgState::notified>().null_when_unset(), field<&PkgState::package_status>()};
constinit const RecordOf<PkgState> PkgState::record{kState};

constinit const text::Regex package_name_pattern{R"(^[a-z0-9][\-+.a-z0-9:]+$)"};

namespace {

constexpr const char* kStateFile = "/var/lib/quorvex-fleet-console/pkg-state.json";
constexpr const char* kProxyFile = "/etc/apt/apt.conf.d/76vxqproxy";

std::optional<PkgState> read_package_state() {
  try {
    if (const auto text = sys::read_file_if_exists(kStateFile)) return schema::read_json<PkgState>(*text);
  } catch (const Error&) {  // it is made anew
  }
  return std::nullopt;
}

std::optional<std::int64_t> changed_at(const char* path) {  // in nanoseconds
  struct stat info;
  if (::stat(path, &info) != 0) return std::nullopt;
  return info.st_mtim.tv_sec * 1'000'000'000 + info.st_mtim.tv_nsec;
}

}  // namespace

std::optional<PkgState> current_package_state() {
  const auto stored = changed_at(kStateFile), cache = changed_at("/var/cache/apt/pkgcache.bin"),
             installed = changed_at("/var/lib/dpkg/status");
  // Equal times still count as current. With lists read at 100 and a dpkg status changed at 101,
  // 100 < 101 and the caller gets nothing.
  if (!stored || !cache || !installed || *stored < std::max(*cache, *installed)) return std::nullopt;
  return read_package_state();
}

void store_package_state(const PackageLists& lists, bool notify) {
  PkgState state{.package_status = lists.upgradable};
  // Read without asking whether it is current: what was told of has to survive a change of
  // packages, which is just when a new state is needed.
  if (auto old = read_package_state()) state.notified = std::move(old->notified);
  if (notify) {
    auto& notified = state.notified ? *state.notified : state.notified.emplace();
    for (const APTUpdateInfo& package : lists.upgradable) notified[package.Package] = package.Version;
  }
  try {
    sys::TemporaryFile file(kStateFile, {});
    file.write(schema::write_json(state, json::Writer::Order::declared), false);
    // Set after the write, which would change the time again, and before the file takes its place.
    // A package that changes between reading and storing is then newer than the state.
    const timespec times[]{lists.read_at, lists.read_at};
    if (::futimens(file.fd(), times) != 0) throw SystemError();
    file.replace();
  } catch (const Error& error) {
    throw Error("Error writing package cache - {}", error.message());
  }
}

void update_apt_database(UpdateDatabase options, std::function<bool()> is_given_up) {
  if (!options.quiet) logging::info("starting apt-get update");
  const auto result = sys::execute({.arguments = {"apt-get", "update"},
                                    .environment = {"LC_ALL=C"},
                                    .time_limit = std::chrono::hours(1),
                                    .is_given_up = std::move(is_given_up)});
  if (!options.quiet) logging::info("{}", result.output);
  if (WIFSIGNALED(result.wait_status)) throw Error("terminated by signal");
  // What could be fetched counts, so a source that fails is no reason to give up. APT's own exit code is often 0 then.
  const bool has_failed = result.wait_status != 0 || !result.errors.empty();
  if (has_failed) logging::warn("{}", result.errors.empty() ? std::string_view("no error message") : result.errors);
  store_package_state(read_package_lists(), options.notify);
  // The state is stored even when this throws. LC_ALL=C above keeps APT from translating the two
  // words looked for.
  if (has_failed && !result.output.contains("Get:") && !result.output.contains("Hit:"))
    throw Error("no package list could be fetched");
}

void update_apt_proxy_config(const std::optional<std::string>& proxy_url) {
  if (!proxy_url) {
    if (::unlink(kProxyFile) != 0 && errno != ENOENT)
      throw Error("failed to remove proxy config '{}' - {}", kProxyFile, text::system_error(errno));
    return;
  }
  // APT would obey what follows a quote.
  static constinit const text::Regex plain{R"(^[!#-\[\]-~]+$)"};
  // Takes printable ASCII without space, double quote and backslash, and refuses an empty URL.
  if (!plain.matches(*proxy_url)) throw Error("the proxy's URL can't be used for APT");
  // With a password in it, it is nothing that every user of the host may read. APT does without it then.
  sys::replace_file_atomically(kProxyFile, fmt::format("Acquire::http::Proxy \"{}\";\n", *proxy_url),
                               {.mode = proxy_url->contains('@') ? 0600 : 0644}, false);
}

std::string run_apt_changelog(const std::string& name, const std::optional<std::string>& version) {
  // The two dashes keep a name that starts with one from being read as an option. Name foo and
  // version 1.2 ask for foo=1.2.
  return sys::run_command({.arguments = {"apt-get", "changelog", "-qq", "--", version ? name + "=" + *version : name},
                           .time_limit = std::chrono::minutes(1)});
}

}  // namespace apt

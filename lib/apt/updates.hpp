// Which packages of this host can be upgraded: kept in a file, since finding out takes a second. All this blocks.
#pragma once
#include "apt/packages.hpp"

namespace apt {

struct PkgState {
  std::optional<std::map<std::string, std::string>> notified;  // the version of each package that was told of
  std::vector<APTUpdateInfo> package_status;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<PkgState> record;
};

// Nothing where packages or their lists have changed since the state was stored, or where that can't be told.
std::optional<PkgState> current_package_state();

void store_package_state(const PackageLists& lists, bool notify = false);

struct UpdateDatabase {
  bool notify = false, quiet = false;
};
// Runs apt-get update, which is ended as soon as `is_given_up` says so, and stores what can be upgraded then.
void update_apt_database(UpdateDatabase options, std::function<bool()> is_given_up);

// Where APT finds its proxy; without one it needs none.
void update_apt_proxy_config(const std::optional<std::string>& proxy_url);

extern const text::Regex package_name_pattern;

// Asks the package's source, which may take long. Without a version it is that of the candidate.
std::string run_apt_changelog(const std::string& name, const std::optional<std::string>& version);

}  // namespace apt

/*
 * Reads the package database through libapt-pkg and lists the upgrades on offer, together with the
 * versions of the installed product packages. A Database loads APT's settings, cache and policy
 * anew; one is opened and dropped first to renew the cache, and a second does the reading. The
 * walk over installed packages collects upgrades and, through add_missing(), packages that these
 * would newly bring in. APT keeps its settings and messages in globals, so readings take turns.
 */
#include "apt/packages.hpp"

#include <apt-pkg/cachefile.h>
#include <apt-pkg/debversion.h>
#include <apt-pkg/error.h>
#include <apt-pkg/init.h>
#include <apt-pkg/pkgrecords.h>
#include <apt-pkg/pkgsystem.h>
#include <apt-pkg/policy.h>
#include <map>
#include <mutex>

#include "apt/product.hpp"
#include "text/utf8.hpp"

namespace apt {
namespace {

[[noreturn]] void throw_errors() {
  std::string all, message;
  // PopMessage takes each message off the stack, warnings included, so the loop ends with an empty
  // stack and the next reading starts afresh.
  while (!_error->empty()) {
    if (!_error->PopMessage(message)) continue;  // only a warning
    all += all.empty() ? "" : "; ";
    all += message;
  }
  throw Error("unable to read the package database - {}", all);
}

std::string to_text(const char* text, const char* otherwise = "unknown") {
  return text && *text ? text::to_utf8(text) : otherwise;
}

class Database {
 public:
  Database() {
    _config->Clear();  // APT's settings are as new as the packages
    // Each step needs the one before, and the chain stops at the first failure. The false has the
    // caches built without taking the package system's lock.
    if (!pkgInitConfig(*_config) || !pkgInitSystem(*_config, _system) || !file_.BuildCaches(nullptr, false) ||
        !file_.BuildPolicy())
      throw_errors();
    records_.emplace(*file_.GetPkgCache());
  }
  // Warnings left on APT's global stack would otherwise be carried into the next reading.
  ~Database() { _error->Discard(); }

  pkgCache& packages() { return *file_.GetPkgCache(); }
  pkgCache::VerIterator candidate(const pkgCache::PkgIterator& package) {
    return file_.GetPolicy()->GetCandidateVer(package);
  }

  // Priority, section, origin and description come from `version`, but the Version field holds the
  // candidate, or the installed version where there is no candidate. OldVersion is set for
  // installed packages only.
  APTUpdateInfo describe(const pkgCache::PkgIterator& package, const pkgCache::VerIterator& version) {
    const char* installed = package.CurVersion();
    const pkgCache::VerIterator next = candidate(package);
    APTUpdateInfo info{.Package = to_text(package.Name()),
                       .Title = to_text(package.Name()),
                       .Arch = to_text(package.Arch()),
                       .Version = to_text(next.end() ? installed : next.VerStr()),
                       .Origin = "unknown",
                       .Priority = to_text(version.PriorityType()),
                       .Section = to_text(version.Section())};
    if (installed) info.OldVersion = to_text(installed);
    if (const auto files = version.FileList(); !files.end()) info.Origin = to_text(files.File().Origin());
    const auto description = version.TranslatedDescription();
    // Without a description the title stays the package's name.
    if (description.end() || description.FileList().end()) return info;
    auto& record = records_->Lookup(description.FileList());
    info.Title = to_text(record.ShortDesc().c_str(), package.Name());
    info.Description = to_text(record.LongDesc().c_str(), "");
    return info;
  }

 private:
  pkgCacheFile file_;
  // Optional, because it needs the cache that the constructor has yet to build. Declared after
  // file_, so it goes before the cache it reads from.
  std::optional<pkgRecords> records_;
};

// APT makes its own cache when it needs it: that takes long, and looks like a change of the packages.
void renew_cache() { const Database database; }

bool is_served(pkgCache& packages, const pkgCache::DepIterator& dependency) {
  // The array is allocated for the caller, who has to free it, and ends with a null pointer.
  const std::unique_ptr<pkgCache::Version*[]> targets(dependency.AllTargets());
  for (auto target = targets.get(); *target; ++target)
    if (pkgCache::VerIterator(packages, *target).ParentPkg().CurrentVer()) return true;
  return false;
}

using Packages = std::map<std::string, pkgCache::PkgIterator>;

// Adds what must come along with this version. Of alternatives that is the first one, unless the host has another.
void add_missing(Database& database, const pkgCache::VerIterator& version, Packages& missing) {
  for (auto next = version.DependsList(); !next.end();) {
    pkgCache::DepIterator alternative, last;
    // Sets both iterators to the ends of one group of alternatives and moves `next` past it, so
    // the loop above needs no step of its own.
    next.GlobOr(alternative, last);
    if (alternative->Type != pkgCache::Dep::Depends) continue;
    bool has_one = false;
    std::optional<pkgCache::PkgIterator> first;
    for (; alternative != next; ++alternative) {
      has_one |= is_served(database.packages(), alternative);
      if (!first && !database.candidate(alternative.TargetPkg()).end()) first = alternative.TargetPkg();
    }
    // For "a | b" with neither installed, a is added, or b if a has no candidate; with b
    // installed, nothing is. The map keeps one entry for a package that several upgrades need.
    if (!has_one && first) missing.emplace(first->Name(), *first);
  }
}

bool differ(const char* a, const char* b) { return std::string_view(a) != b; }

}  // namespace

PackageLists read_package_lists() {
  static std::mutex mutex;
  const std::lock_guard guard(mutex);
  renew_cache();
  PackageLists lists;
  // Taken after the cache is renewed and before the reading starts: the renewal itself doesn't
  // look like a later change, while a change during the reading does.
  clock_gettime(CLOCK_REALTIME_COARSE, &lists.read_at);  // as files have it
  Database database;
  std::vector<APTUpdateInfo> installed;
  Packages missing;
  for (auto package = database.packages().PkgBegin(); !package.end(); ++package) {
    if (!package.CurVersion()) continue;
    if (is_product_package(package.Name())) installed.push_back(database.describe(package, package.CurrentVer()));
    const auto next = database.candidate(package);
    if (next.end() || !differ(next.VerStr(), package.CurVersion())) continue;
    lists.upgradable.push_back(database.describe(package, next));
    add_missing(database, next, missing);
  }
  for (const auto& [name, package] : missing)
    lists.upgradable.push_back(database.describe(package, database.candidate(package)));
  lists.product = product_versions(std::move(installed));
  return lists;
}

// Compares by Debian's rules rather than as text: 1.10 is newer than 1.9, and 1.0~rc1 is older
// than 1.0.
bool is_newer(const std::string& a, const std::string& b) { return debVS.CmpVersion(a, b) > 0; }

}  // namespace apt

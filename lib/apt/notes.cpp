/*
 * Makes notes on parsed repository entries: suites that don't fit the host's release, and who
 * publishes the packages. Each note names its entry by file path and index, and within a file the
 * suite notes come before the origins. An origin is taken from the release files that APT has
 * already downloaded, or else guessed from the host name in the URI; nothing is fetched here.
 */
#include "apt/notes.hpp"

#include <apt-pkg/strutl.h>

#include "apt/formats.hpp"
#include "sys/read.hpp"
#include "text/utf8.hpp"

namespace apt {
namespace {

// An empty URI, or one of slashes only, gives an empty view, as npos + 1 is 0.
std::string_view without_trailing_slashes(std::string_view uri) { return uri.substr(0, uri.find_last_not_of('/') + 1); }

bool is_security_archive(std::string_view uri) {
  uri = without_trailing_slashes(uri);
  // Slashes are cut before and after this step, so the bare host and its debian-security directory
  // match alike, with or without a slash at the end.
  if (uri.ends_with("debian-security")) uri = without_trailing_slashes(uri.substr(0, uri.rfind("debian-security")));
  return uri == "http://security." DISTRIBUTION_DOMAIN || uri == "https://security." DISTRIBUTION_DOMAIN;
}

struct SuiteNote {
  std::string kind, message;
};

std::vector<SuiteNote> check_suite(std::string_view suite, DebianCodename current, bool is_security) {
  constexpr std::string_view kUnreleased[]{"sid", "testing", "unstable", "experimental"};
  constexpr std::string_view kOld[]{"oldstable", "oldoldstable"};
  // The separator stays with the rest: "bookworm-security" gives "bookworm" and "-security".
  // Without a separator the rest is empty.
  const std::string_view base = suite.substr(0, suite.find_first_of("-/")), rest = suite.substr(base.size());
  const std::string unreleased = fmt::format("suite '{}' should not be used in production!", base);
  const std::string old = fmt::format("old suite '{}' configured!", base);

  if (std::ranges::count(kUnreleased, base)) return {{"warning", unreleased}};
  if (std::ranges::count(kOld, base)) return {{"warning", old}};
  if (base == "stable") return {{"warning", "use the name of the stable distribution instead of 'stable'!"}};
  DebianCodename codename;
  try {
    codename = parse_debian_codename(base);
  } catch (const Error&) {
    // Suites not named after a known release, such as "./", get no note.
    return {};
  }
  std::vector<SuiteNote> notes;
  // Counts releases, as the enum follows their order. On a bookworm host bullseye gives -1 and is
  // old, trixie gives 1 and gets the kind for a coming upgrade, and forky gives 2 and a plain
  // warning.
  const int distance = static_cast<int>(codename) - static_cast<int>(current);
  if (distance < 0) notes.push_back({"warning", old});
  if (distance > 0) notes.push_back({distance == 1 ? "ignore-pre-upgrade-warning" : "warning", unreleased});
  // Debian renamed its security suites with bullseye: "buster/updates", but "bullseye-security".
  // The host's release decides here, not the one in the entry.
  const std::string_view expected = current >= DebianCodename::bullseye ? "-security" : "/updates";
  if (is_security && rest != expected)
    notes.push_back({"warning", fmt::format("expected suite '{}{}'", name_of(current), expected)});
  return notes;
}

// What the publisher calls itself in what APT fetched last.
std::optional<std::string> read_release_origin(const APTRepository& entry, const std::string& lists) {
  // The first Origin line found wins. A pair of URI and suite without files, or whose file lacks
  // that line, leads on to the next pair.
  for (const std::string& uri : entry.URIs)
    for (const std::string& suite : entry.Suites) {
      auto text = sys::read_file_if_exists(apt_lists_release_path(lists, uri, suite, "InRelease"));
      if (!text) text = sys::read_file_if_exists(apt_lists_release_path(lists, uri, suite, "Release"));
      if (!text) continue;
      constexpr std::string_view kName = "Origin:";
      for (std::string_view line : text::split_lines(*text))
        if (line.starts_with(kName)) return text::to_utf8(trim(line.substr(kName.size())));
    }
  return std::nullopt;
}

bool is_in_domain(std::string_view host, std::string_view domain) {
  // The dot keeps a host that merely ends in the same letters out of the domain. The index is in
  // range, because a host that ends with the domain without being equal to it is longer.
  return host == domain || (host.ends_with(domain) && host[host.size() - domain.size() - 1] == '.');
}

std::optional<std::string> origin_from_uri_host(const APTRepository& entry) {
  for (std::string_view uri : entry.URIs) {
    if (!uri.starts_with("http://") && !uri.starts_with("https://")) continue;
    std::string_view host = uri.substr(uri.find("://") + 3);
    host = host.substr(0, host.find('/'));
    host = host.substr(host.find('@') + 1);  // npos + 1 is 0
    host = host.substr(0, host.find(':'));
    if (is_in_domain(host, PRODUCT_DOMAIN)) return "Quorvex";
    if (is_in_domain(host, DISTRIBUTION_DOMAIN)) return "Debian";
  }
  return std::nullopt;
}

std::optional<std::string> origin_of(const APTRepository& entry, const std::string& lists) {
  try {
    if (auto origin = read_release_origin(entry, lists)) return origin;
  } catch (const Error&) {  // the host name tells as well
  }
  return origin_from_uri_host(entry);
}

}  // namespace

std::vector<APTRepositoryInfo> collect_repository_infos(const std::vector<RepositoryFile>& files,
                                                        DebianCodename current, const std::string& lists) {
  std::vector<APTRepositoryInfo> infos;
  for (const RepositoryFile& file : files) {
    for (std::size_t i = 0; i < file.entries.size(); ++i) {
      const APTRepository& entry = file.entries[i];
      // Entries for sources alone get no suite notes, but the second loop still looks up their
      // origin.
      if (!std::ranges::count(entry.Types, APTRepositoryPackageType::deb)) continue;
      const bool is_security = std::ranges::any_of(entry.URIs, is_security_archive);
      for (const std::string& suite : entry.Suites)
        for (auto& [kind, message] : check_suite(suite, current, is_security))
          infos.push_back({file.path, i, "Suites", std::move(kind), std::move(message)});
    }
    for (std::size_t i = 0; i < file.entries.size(); ++i)
      if (auto origin = origin_of(file.entries[i], lists)) infos.push_back({file.path, i, {}, "origin", *origin});
  }
  return infos;
}

std::string apt_lists_release_path(const std::string& lists, std::string_view uri, std::string_view suite,
                                   std::string_view name) {
  // ends_with() counts as 1 or 0, so the path has one slash here whether or not the URI ended with
  // one.
  std::string file = fmt::format("{}/", uri.substr(0, uri.size() - uri.ends_with('/')));
  // "bookworm" leads to "dists/bookworm/InRelease", "stable/" to "stable/InRelease", and "/" to
  // "InRelease" right below the URI.
  if (!suite.ends_with('/'))
    file += fmt::format("dists/{}/", suite);
  else if (suite != "/")  // such a suite is a directory of its own
    file += suite;
  return fmt::format("{}/{}", lists, URItoFileName(file.append(name)));
}

}  // namespace apt

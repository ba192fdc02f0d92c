/*
 * Knows the standard repositories of each product, finds them among the entries of this host and
 * adds or enables them. standard_repositories builds the table of what there is. Listing and
 * adding both compare entries with it through is_standard_repository, so a repository that is
 * listed as configured is enabled where it stands and not added a second time. An entry matches by
 * type, suite and component, and then by a known URI or, failing that, by the signature on its
 * release file.
 */
#include "apt/standard.hpp"

#include <filesystem>

#include "apt/notes.hpp"
#include "sys/command.hpp"
#include "text/utf8.hpp"

namespace apt {
namespace {

// Used in two places: to check signatures here, and as `Signed-By` in the entries that are added.
constexpr const char* kKeyring = "/usr/share/keyrings/quorvex-archive-keyring.gpg";

// Indexed by the value of HostProduct, so the order must follow that enumeration. The words also
// become part of URIs, components and file names.
constexpr std::string_view kProducts[]{"vxq", "dqz", "zek", "kzr"};

// One row gives both a product repository and its Ceph counterparts. `word` is the handle and the
// end of the component's name, and `ceph_description` has a `{}` for the name of the release.
struct Component {
  std::string_view word, name, uri, description, ceph_description;
};
#define DOWNLOADS "http://download." PRODUCT_DOMAIN "/debian"
constexpr Component kComponents[]{
    {"enterprise", "Enterprise", "https://enterprise." PRODUCT_DOMAIN "/debian",
     "This is the default, stable, and recommended repository, available for all Quorvex subscription users.",
     "This repository holds the production-ready Quorvex Ceph {} packages."},
    {"no-subscription", "No-Subscription", DOWNLOADS,
     "This is the recommended repository for testing and non-production use. Its packages are not as heavily "
     "tested and validated as the production ready enterprise repository. You don't need a subscription key to access "
     "this repository.",
     "This repository holds the Quorvex Ceph {} packages intended for non-production use."},
    {"test", "Test", DOWNLOADS,
     "This repository contains the latest packages and is primarily used for test labs and by developers to test new "
     "features.",
     "This repository contains the Ceph {} packages before they are moved to the main repository."},
};
// The first word goes into the handle and the URI, the second into the texts that are shown.
constexpr std::pair<std::string_view, std::string_view> kCephReleases[]{{"ceph-squid", "Squid"},
                                                                        {"ceph-tentacle", "Tentacle"}};

bool bears_makers_signature(std::string_view uri, std::string_view suite) {
  std::string message = apt_lists_release_path(kLists, uri, suite, "InRelease");
  if (!std::filesystem::exists(message)) {
    if (!uri.starts_with("file://")) return false;
    message = fmt::format("{}/dists/{}/InRelease", uri.substr(7), suite);
  }
  try {
    // Its exit code is no help: it also tells of further signatures, by keys that nobody here has.
    const auto result = sys::execute({.arguments = {"gpgv", "--status-fd", "1", "--keyring", kKeyring, message},
                                      .time_limit = std::chrono::seconds(10)});
    // The status lines are in the output because `--status-fd 1` sends them there. One good
    // signature by a key of the keyring is enough, whatever the other lines say.
    return std::ranges::any_of(text::split_lines(result.output),
                               [](std::string_view line) { return line.starts_with("[GNUPG:] GOODSIG "); });
  } catch (const Error&) {
    // A failed run counts as no match, so that one odd mirror doesn't stop the listing of all the
    // others.
    return false;
  }
}

bool has_any(const std::vector<std::string>& found, const std::string& wanted, const std::vector<std::string>& older) {
  return std::ranges::count(found, wanted) || std::ranges::find_first_of(found, older) != found.end();
}

// The format changes with trixie, and `add` chooses the path by the same condition. The two must
// change together, or entries of one format end up in a file of the other.
APTRepository make_entry(const StandardRepository& standard, DebianCodename codename) {
  return {
      .Types = {APTRepositoryPackageType::deb},
      .URIs = {standard.uri},
      .Suites = {std::string(name_of(codename))},
      .Components = {standard.component},
      .Options = {{"Signed-By", {kKeyring}}},
      .FileType = codename >= DebianCodename::trixie ? APTRepositoryFileType::sources : APTRepositoryFileType::list};
}

// The file if there is something to write.
const RepositoryFile* enable(RepositoryFile& file, APTRepository& entry, const StandardRepository& standard) {
  // An entry that is already enabled isn't touched, as set_entry_enabled could add an `Enabled`
  // option to it. If no component is renamed either, the result is null and there is nothing to
  // write.
  bool is_changed = !entry.Enabled;
  if (is_changed) set_entry_enabled(entry, true);
  for (std::string& component : entry.Components)
    if (std::ranges::count(standard.older_components, component)) {
      // Brings an older name up to date, such as `vxqtest` to `vxq-test`. Other components of the
      // entry stay.
      component = standard.component;
      is_changed = true;
    }
  return is_changed ? &file : nullptr;
}

const RepositoryFile* add(RepositoryFiles& files, const StandardRepository& standard, DebianCodename codename) {
  const std::string& path = codename >= DebianCodename::trixie ? standard.sources_path : standard.list_path;
  // Comes before the search, so that a file that couldn't be parsed is neither extended nor taken
  // for a missing one.
  for (const auto& [bad_path, error] : files.errors)
    if (bad_path == path) throw Error("unable to parse existing file {} - {}", path, error);
  auto file = std::ranges::find(files.files, path, &RepositoryFile::path);
  if (file == files.files.end()) {
    const auto type = repository_file_type(path);
    if (!type) throw Error("invalid path - {}", path);
    // `file` is the end here, so the new file goes last. The result must be taken over, since
    // inserting makes the old iterator invalid.
    file = files.files.insert(file, {.path = path, .type = *type});
  }
  file->entries.push_back({make_entry(standard, codename), {}});
  return &*file;
}

}  // namespace

// Builds the table anew on each call. For vxq the enterprise row gives the component
// `vxq-enterprise`, a URI that ends in `/debian/vxq` and files called `vxq-enterprise`; the other
// two rows share the general files.
std::vector<StandardRepository> standard_repositories(HostProduct product, DebianCodename codename) {
  std::vector<StandardRepository> all;
  const std::string_view key = kProducts[static_cast<std::size_t>(product)];
  for (const Component& component : kComponents) {
    const bool is_enterprise = component.word == "enterprise";
    StandardRepository& repository = all.emplace_back(StandardRepository{
        .handle = APTRepoHandle::parse(component.word),
        .name = std::string(component.name),
        .description = std::string(component.description),
        .uri = fmt::format("{}/{}", component.uri, key),
        .component = fmt::format("{}-{}", key, component.word),
        .list_path = "/etc/apt/sources.list",
        .sources_path = "/etc/apt/sources.list.d/quorvex.sources",
    });
    // For vxq the URI without the product at its end counts as well. The older names serve to
    // recognise entries and are not written to new ones.
    if (product == HostProduct::vxq) repository.older_uris = {std::string(component.uri)};
    if (component.word == "test") repository.older_components = {fmt::format("{}test", key)};
    if (!is_enterprise) continue;
    repository.list_path = fmt::format("/etc/apt/sources.list.d/{}-enterprise.list", key);
    repository.sources_path = fmt::format("/etc/apt/sources.list.d/{}-enterprise.sources", key);
  }
  // The Ceph rows exist for vxq on trixie alone: two releases with three components each, with
  // handles such as `ceph-squid-test`.
  if (product != HostProduct::vxq || codename != DebianCodename::trixie) return all;
  for (const auto& [release, name] : kCephReleases)
    for (const Component& component : kComponents)
      all.push_back({.handle = APTRepoHandle::parse(fmt::format("{}-{}", release, component.word)),
                     .name = fmt::format("Ceph {} {}", name, component.name),
                     .description = fmt::format(fmt::runtime(component.ceph_description), name),
                     .uri = fmt::format("{}/{}", component.uri, release),
                     .component = std::string(component.word),
                     .list_path = "/etc/apt/sources.list.d/ceph.list",
                     .sources_path = "/etc/apt/sources.list.d/ceph.sources"});
  return all;
}

// The comparisons in memory come first and the signature last, because that reads files and starts
// a process. The component is required in any case, as a mirror's signature doesn't tell which of
// the repositories the entry uses.
bool is_standard_repository(const APTRepository& entry, const StandardRepository& standard, DebianCodename codename) {
  const std::string suite(name_of(codename));
  if (!std::ranges::count(entry.Types, APTRepositoryPackageType::deb) || !std::ranges::count(entry.Suites, suite) ||
      !has_any(entry.Components, standard.component, standard.older_components))
    return false;
  std::vector<std::string> uris = entry.URIs;
  // Drops slashes at the end, so `/debian/vxq/` equals `/debian/vxq`. For a URI of slashes alone
  // the search gives npos, and adding 1 wraps to 0, which leaves an empty text.
  for (std::string& uri : uris) uri.resize(uri.find_last_not_of('/') + 1);
  return has_any(uris, standard.uri, standard.older_uris) ||
         std::ranges::any_of(uris, [&](const std::string& uri) { return bears_makers_signature(uri, suite); });
}

std::vector<APTStandardRepository> list_standard_repositories(const std::vector<RepositoryFile>& files,
                                                              HostProduct product, DebianCodename codename) {
  std::vector<APTStandardRepository> all;
  for (const StandardRepository& standard : standard_repositories(product, codename)) {
    // Stays empty until an entry matches. An enabled one settles it, whatever its place: disabled
    // then enabled gives true. After that no more entries are tested, which also spares the
    // signature checks.
    std::optional<bool> status;
    for (const RepositoryFile& file : files)
      for (const APTRepository& entry : file.entries)
        if (status != true && is_standard_repository(entry, standard, codename)) status = entry.Enabled;
    all.push_back({standard.handle, status, standard.name, standard.description});
  }
  return all;
}

// The table depends on product and release, so a Ceph handle that is valid on vxq with trixie is
// refused elsewhere.
void add_standard_repository(HostProduct product, const APTRepoHandle& handle,
                             const std::optional<std::string>& digest) {
  edit_repository_files(digest, [&](RepositoryFiles& files) {
    const DebianCodename codename = read_debian_codename();
    const auto all = standard_repositories(product, codename);
    const auto standard = std::ranges::find(all, handle, &StandardRepository::handle);
    if (standard == all.end())
      throw Error("no standard repository for handle '{}' on host product '{}' and suite '{}'", handle.to_string(),
                  kProducts[static_cast<std::size_t>(product)], name_of(codename));
    // The first match decides, in whichever file it stands. A new entry is added if there is none.
    for (RepositoryFile& file : files.files)
      for (RepositoryEntry& entry : file.entries)
        if (is_standard_repository(entry, *standard, codename)) return enable(file, entry, *standard);
    return add(files, *standard, codename);
  });
}

}  // namespace apt

// The packages of the host that the console runs on, and where they come from. All of it runs as root: only root may
// read everything that APT reads.
#include "access-control/user_info.hpp"
#include "apt/repositories.hpp"
#include "async/shared.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "schema/update.hpp"
#include "server/api/changelog.hpp"
#include "server/api/nodes/host.hpp"
#include "server/api/root.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

constexpr auto kProduct = apt::HostProduct::zek;

struct AddRepository : AtHost {
  apt::APTRepoHandle handle;
  std::optional<std::string> digest;

  static constexpr auto fields() {
    return Fields{AtHost::fields(),
                  field<&AddRepository::handle>("Handle referencing a standard APT repository.",
                                                StringSchema{.format = &apt::handle_pattern}),
                  field<&AddRepository::digest>(kDigest)};
  }
};

struct ChangeRepository : AtHost {
  std::string path;
  std::uint64_t index;
  std::optional<bool> enabled;
  std::optional<std::string> digest;

  static constexpr auto fields() {
    return Fields{AtHost::fields(), field<&ChangeRepository::path>("Path to the containing file."),
                  field<&ChangeRepository::index>("Index within the file (starting from 0)."),
                  field<&ChangeRepository::enabled>("Whether the repository should be enabled or not."),
                  field<&ChangeRepository::digest>(kDigest)};
  }
};

struct UpdateDatabase : AtHost {
  bool notify = false, quiet = false;

  static constexpr auto fields() {
    return Fields{
        AtHost::fields(),
        field<&UpdateDatabase::notify>("Send notification mail about new package updates available to the email\n"
                                       "address configured for 'root@pam').",
                                       BooleanSchema{.default_value = false})
            .defaulted(),
        field<&UpdateDatabase::quiet>("Only produces output suitable for logging, omitting progress indicators.",
                                      BooleanSchema{.default_value = false})
            .defaulted()};
  }
};

// Requests that come together share a pass over all packages.
Async<std::shared_ptr<const apt::PackageLists>> read_package_lists() {
  static async::Shared lists;
  return lists.get(async::blocking([] {
    apt::PackageLists found = apt::read_package_lists();
    try {
      apt::store_package_state(found);
    } catch (const Error& error) {  // the next request finds out anew
      logging::warn("{}", error.message());
    }
    return found;
  }));
}

Async<std::vector<apt::APTUpdateInfo>> list_updates(AtHost, RpcEnvironment) {
  auto known = co_await async::blocking(apt::current_package_state);
  if (known) co_return std::move(known->package_status);
  co_return (co_await read_package_lists())->upgradable;
}

Async<std::vector<apt::APTUpdateInfo>> get_versions(AtHost, RpcEnvironment) {
  auto versions = (co_await read_package_lists())->product;
  versions.at(1).ExtraInfo = fmt::format("running version: {}.{}", kVersionNumber, kRelease);
  co_return versions;
}

std::string get_changelog(GetChangelog<AtHost> parameters, RpcEnvironment) {
  return apt::run_apt_changelog(parameters.name, parameters.version);
}

void refresh_apt_proxy() {
  const auto guard = zek_config::node_config.lock();
  zek_config::NodeConfig config;
  try {
    config = zek_config::node_config.read().value;
  } catch (const Error&) {  // settings that can't be read name no proxy
  }
  set_apt_proxy(config);
}

identity::Upid update_database(UpdateDatabase parameters, RpcEnvironment env) {
  return daemons::spawn_blocking_task(
      {.worker_type = "aptupdate", .worker_id = {}, .auth_id = access_control::caller_of(env).to_string()},
      [=](const daemons::WorkerTask& task) {
        refresh_apt_proxy();
        apt::update_apt_database({parameters.notify, parameters.quiet}, [&] { return task.abort_requested.is_set(); });
      });
}

apt::APTRepositoriesResult get_repositories(AtHost, RpcEnvironment) { return apt::get_repositories(kProduct); }

void add_repository(AddRepository parameters, RpcEnvironment) {
  apt::add_standard_repository(kProduct, parameters.handle, parameters.digest);
}

void change_repository(ChangeRepository parameters, RpcEnvironment) {
  apt::change_repository(parameters.path, parameters.index, parameters.enabled, parameters.digest);
}

constexpr Permission kMayAuditAll = privilege("", access_control::kSystemAudit);

constexpr ApiMethod kChangelog =
    api_method<get_changelog>({.description = "Retrieve the changelog of the specified package.",
                               .access = &kMayModifyAll,
                               .is_protected = true});
constexpr ApiMethod kRepositories = api_method<get_repositories>(
    {.description = "Get APT repository information.", .access = &kMayAuditAll, .is_protected = true});
constexpr ApiMethod kAddRepository = api_method<add_repository>(
    {.description = "Add the repository identified by the `handle`.\n"
                    "If the repository is already configured, it will be set to enabled.\n\n"
                    "The `digest` parameter asserts that the configuration has not been modified.",
     .access = &kMayModifyAll,
     .is_protected = true});
constexpr ApiMethod kChangeRepository = api_method<change_repository>(
    {.description = "Change the properties of the specified repository.\n\n"
                    "The `digest` parameter asserts that the configuration has not been modified.",
     .access = &kMayModifyAll,
     .is_protected = true});
constexpr ApiMethod kUpdates = api_method<list_updates>(
    {.description = "List available APT updates", .access = &kMayAuditAll, .is_protected = true});
constexpr ApiMethod kUpdate = api_method<update_database>(
    {.description = "Update the APT database", .access = &kMayModifyAll, .is_protected = true});
constexpr ApiMethod kVersions =
    api_method<get_versions>({.description = "Get the versions of important Quorvex Fleet Console packages.",
                              .access = &kMayAuditAll,
                              .is_protected = true});

constexpr Router kUpdateDirectory{.get = &kUpdates, .post = &kUpdate},
    kRepositoriesDirectory{.get = &kRepositories, .put = &kAddRepository, .post = &kChangeRepository};
constexpr auto kBranches = branches({{"changelog", &on_get<kChangelog>},
                                     {"repositories", &kRepositoriesDirectory},
                                     {"update", &kUpdateDirectory},
                                     {"versions", &on_get<kVersions>}});

}  // namespace

void set_apt_proxy(const zek_config::NodeConfig& config) {
  apt::update_apt_proxy_config(config.http_proxy().transform(http::proxy_url_string));
}

constinit const Router node_apt = index_of<kBranches>;

}  // namespace api

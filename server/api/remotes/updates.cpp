// Pending updates: those of the whole fleet as they were last seen, and the packages of each node as it shows them now.
#include "daemon/worker_task.hpp"
#include "server/api/changelog.hpp"
#include "server/api/remote_method.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/updates/node.hpp"
#include "server/remotes/updates/summary.hpp"

using namespace router;
using namespace server::remote_updates;

namespace api {
namespace {

// The summary and refresh methods are registered with access for anybody, so the privilege is
// enforced here: the scope is built for Resource.Modify, has to hold at least one resource, and
// then gives the remotes to work on.
std::vector<zek_config::Remote> modifiable_remotes(const RpcEnvironment& env) {
  const server::Scope scope(env, {}, access_control::kResourceModify);
  scope.require_any_resource();
  return server::visible_remotes(scope);
}

zek::UpdateSummary get_summary(NoParameters, RpcEnvironment env) {
  return read_cached_update_summary(modifiable_remotes(env));
}

// The list of remotes is worked out in the capture, so before the worker is spawned: a caller
// without the privilege gets the error as the answer to the request, and the worker keeps to the
// list as it was at that moment.
identity::Upid refresh(NoParameters, RpcEnvironment env) {
  return daemons::spawn_worker_task(
      {.worker_type = "refresh-remote-updates", .worker_id = {}, .auth_id = access_control::caller_of(env).to_string()},
      [remotes = modifiable_remotes(env)](auto task) {
        return daemons::until_aborted(std::move(task), refresh_remote_updates(remotes));
      });
}

// Returns a copy because `found` points into the configuration that the local `remotes` holds. An
// unknown name ends the request with a 404.
zek_config::Remote find_remote(const InNode& at) {
  const auto remotes = zek_config::cached_remotes_config();
  const zek_config::Remote* found = remotes->find(at.remote);
  if (!found) throw Error::http(404, "no such remote '{}'", at.remote);
  return *found;
}

// The type of the remote decides which kind of packages object is made. Callers that await one of
// its methods keep the pointer in a local until the result is there, so that the object outlives
// the call.
std::unique_ptr<const NodePackages> packages_at(const InNode& at) {
  const zek_config::Remote remote = find_remote(at);
  return packages_of(remote.type, server::connect_to_remote(remote), at.node);
}

Async<std::vector<apt::APTUpdateInfo>> list_updates(InNode at, RpcEnvironment) {
  auto state = co_await list_node_updates_and_status(packages_at(at));
  // The summary is stored by a spawned task, so the answer does not wait for it. Only
  // `state.summary` is moved out here, which leaves `state.updates` intact for the return.
  async::spawn(update_cached_node_summary(find_remote(at), at.node, std::move(state.summary)));
  co_return std::move(state.updates);
}

Async<zek::RemoteUpid> update_database(InNode at, RpcEnvironment) {
  const auto packages = packages_at(at);
  // The inner await comes first: it yields the task started on the remote, which `take_task`
  // combines with the remote's name into the id that the client gets.
  co_return co_await take_task(at.remote, co_await packages->update_database(), Tracking::on);
}

Async<std::string> get_changelog(GetChangelog<InNode> at, RpcEnvironment) {
  const auto packages = packages_at(at);
  co_return co_await packages->get_changelog(at.name, at.version);
}

Async<apt::APTRepositoriesResult> get_repositories(InNode at, RpcEnvironment) {
  const auto packages = packages_at(at);
  co_return co_await packages->get_repositories();
}

// This is only the text shown in the API description; the check itself happens in
// `modifiable_remotes`.
constexpr std::string_view kAccess = "Resource.Modify privileges are needed on /resource/{remote}";

}  // namespace

static constexpr ApiMethod kSummary =
    api_method<get_summary>({.description = "Return available update summary for managed remote nodes.",
                             .access = &anybody,
                             .access_description = kAccess});
static constexpr ApiMethod kRefresh = api_method<refresh>(
    {.description = "Refresh the update summary of all remotes.", .access = &anybody, .access_description = kAccess});
static constexpr auto kBranches = branches({{"refresh", &on_post<kRefresh>}, {"summary", &on_get<kSummary>}});

// With `constinit` the router is complete before any dynamic initialization runs, so tables in
// other translation units can refer to it whatever the order of their initialization.
constinit const Router remote_updates = index_of<kBranches>;

static constexpr ApiMethod kUpdates = api_method<list_updates>(
    {.description = "List available APT updates for a remote VXQ node.", .access = &kMayModifyNodeSystem});
static constexpr ApiMethod kUpdate = api_method<update_database>(
    {.description = "Update the APT database of a remote VXQ node.", .access = &kMayModifyNodeSystem});
static constexpr ApiMethod kChangelog =
    api_method<get_changelog>({.description = "Retrieve the changelog of the specified package for a remote VXQ node.",
                               .access = &kMayModifyNodeSystem});
// Reading the repositories asks for the audit check only, while the three methods above, listing
// included, ask for the modify check.
static constexpr ApiMethod kRepositories =
    api_method<get_repositories>({.description = "Get configured APT repositories.", .access = &kMayAuditNodeSystem});
// One path with two meanings: GET lists the updates known to the node, POST starts a task that
// renews its APT database.
static constexpr Router kUpdateDirectory{.get = &kUpdates, .post = &kUpdate};
static constexpr auto kAptBranches = branches(
    {{"changelog", &on_get<kChangelog>}, {"repositories", &on_get<kRepositories>}, {"update", &kUpdateDirectory}});

constinit const Router remote_apt = index_of<kAptBranches>;

}  // namespace api

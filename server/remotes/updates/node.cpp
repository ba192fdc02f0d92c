/*
 * Asks one node for its packages, repositories and subscription, and sums up the answers.
 * packages_of picks the class that fits the type of the remote, and list_node_updates_and_status
 * works with either through NodePackages. The two classes differ in the calls they make and in the
 * package that counts as the main one. classify_repository_status needs no connection: it derives
 * one status from the repositories and the subscription, which lets it be tested alone.
 */
#include "server/remotes/updates/node.hpp"

#include "dqz-client/packages.hpp"
#include "logging/complaints.hpp"
#include "server/remotes/short_text.hpp"
#include "sys/time.hpp"
#include "vxq-client/packages.hpp"

namespace server::remote_updates {
namespace {

using apt::APTRepositoriesResult, apt::APTUpdateInfo;
using zek::PackageVersion;

// Arch offers a view of its text, so it is copied into a string; the other fields are moved.
APTUpdateInfo convert_remote_update_info(vxq::AptUpdateInfo update) {
  return {.Package = std::move(update.Package),
          .Title = std::move(update.Title),
          .Arch = std::string(update.Arch.view()),
          .Description = std::move(update.Description),
          .Version = std::move(update.Version),
          .OldVersion = std::move(update.OldVersion),
          .Origin = std::move(update.Origin),
          .Priority = std::move(update.Priority),
          .Section = std::move(update.Section)};
}

// The summaries of all remotes lie in one file, which none of them may fill. A node has the package once.
template <class Package>
std::vector<PackageVersion> main_package_versions(std::vector<Package> packages, std::string_view name) {
  // The package should be there once, but the answer comes from the remote: at most 10 entries are
  // taken, and short_text is applied to each version. A package without OldVersion gets an empty
  // one.
  constexpr std::size_t kMost = 10;
  std::vector<PackageVersion> versions;
  for (Package& package : packages)
    if (package.Package == name && versions.size() < kMost)
      versions.push_back({std::move(package.Package), short_text(package.OldVersion.value_or(""))});
  return versions;
}

// A cluster has many nodes behind one client, so node_ goes along with each call.
class ClusterNode final : public NodePackages {
 public:
  ClusterNode(vxq::VxqClient cluster, std::string node) : cluster_(std::move(cluster)), node_(std::move(node)) {}

  Async<std::vector<APTUpdateInfo>> list_updates() const override {
    std::vector<APTUpdateInfo> updates;
    for (auto& update : co_await cluster_(vxq::list_node_apt_updates, node_))
      updates.push_back(convert_remote_update_info(std::move(update)));
    co_return updates;
  }
  Async<std::vector<PackageVersion>> get_main_package_versions() const override {
    co_return main_package_versions(co_await cluster_(vxq::list_node_apt_versions, node_), "vxq-manager");
  }
  // No coroutine is needed where the answer already has the right type: the caller awaits the
  // client's call itself.
  Async<APTRepositoriesResult> get_repositories() const override {
    return cluster_(vxq::get_node_apt_repositories, node_);
  }
  Async<bool> has_active_subscription() const override {
    co_return (co_await cluster_(vxq::get_node_subscription, node_)).status == "active";
  }
  Async<std::string> get_changelog(std::string name, std::optional<std::string> version) const override {
    return cluster_(vxq::get_node_apt_changelog, node_, name, version);
  }
  Async<std::string> update_database() const override {
    co_return (co_await cluster_(vxq::update_node_apt_database, node_, {.notify = false, .quiet = false})).to_string();
  }

 private:
  const vxq::VxqClient cluster_;
  const std::string node_;
};

// A backup server is its own single node, so no call names one.
class BackupServer final : public NodePackages {
 public:
  explicit BackupServer(dqz::DqzClient server) : server_(std::move(server)) {}

  Async<std::vector<APTUpdateInfo>> list_updates() const override { return server_(dqz::list_dqz_apt_updates); }
  Async<std::vector<PackageVersion>> get_main_package_versions() const override {
    co_return main_package_versions(co_await server_(dqz::get_dqz_apt_versions), "quorvex-backup-server");
  }
  Async<APTRepositoriesResult> get_repositories() const override { return server_(dqz::get_dqz_apt_repositories); }
  Async<bool> has_active_subscription() const override {
    co_return (co_await server_(dqz::get_dqz_node_subscription)).status == zek::SubscriptionStatus::active;
  }
  Async<std::string> get_changelog(std::string name, std::optional<std::string> version) const override {
    return server_(dqz::get_dqz_apt_changelog, name, version);
  }
  Async<std::string> update_database() const override {
    co_return (co_await server_(dqz::update_dqz_apt_database, {.notify = false, .quiet = false})).to_string();
  }

 private:
  const dqz::DqzClient server_;
};

}  // namespace

std::unique_ptr<const NodePackages> packages_of(zek::RemoteType type, std::shared_ptr<client::ApiRequester> remote,
                                                std::string node) {
  if (type == zek::RemoteType::vxq)
    return std::make_unique<ClusterNode>(vxq::VxqClient(std::move(remote)), std::move(node));
  // Any type but vxq ends here, and `node` is dropped. A new type of remote needs its own branch
  // above.
  return std::make_unique<BackupServer>(dqz::DqzClient(std::move(remote)));
}

// Takes ownership of `packages`, so the object lives in the coroutine while it waits. The calls
// run one after the other, and the first that throws ends the whole: there is no state with half
// of its fields filled. So success is set last, when each answer is in.
Async<NodeUpdateState> list_node_updates_and_status(std::unique_ptr<const NodePackages> packages) {
  NodeUpdateState state{.updates = co_await packages->list_updates()};
  state.summary.versions = co_await packages->get_main_package_versions();
  const APTRepositoriesResult repositories = co_await packages->get_repositories();
  state.summary.repository_status =
      classify_repository_status(repositories, co_await packages->has_active_subscription());
  state.summary.number_of_updates = static_cast<std::uint32_t>(state.updates.size());
  state.summary.last_refresh = sys::epoch_i64();
  state.summary.status = zek::NodeUpdateStatus::success;
  co_return state;
}

zek::ProductRepositoryStatus classify_repository_status(const APTRepositoriesResult& repositories,
                                                        bool subscription_active) {
  using enum zek::ProductRepositoryStatus;
  // With errors the list of repositories may be incomplete, so nothing is derived from it.
  if (!repositories.errors.empty()) return error;

  logging::Complaints unknown;
  bool has_product = false, has_enterprise = false, has_others = false;
  for (const auto& repository : repositories.standard_repos) {
    // A repository without a status counts as one that is not enabled.
    if (!repository.status.value_or(false)) continue;
    const apt::APTRepoHandle& handle = repository.handle;
    // Handles that this program doesn't know are collected as complaints and have no influence on
    // the result.
    if (!handle.is_known()) {
      unknown.add(
          [&] { return fmt::format("encountered unknown APT repository handle variant '{}'", handle.to_string()); });
      continue;
    }
    // A handle without a product belongs to the remote's own product: "enterprise" has the
    // component alone, while "ceph-squid-enterprise" has the product "ceph-squid". Handles of
    // other products, such as "debian-main", and other components, such as "main", are passed over
    // below.
    const bool is_product = handle.product().empty(), is_ceph = handle.product().starts_with("ceph-");
    const bool is_enterprise = handle.component() == "enterprise",
               is_other = handle.component() == "no-subscription" || handle.component() == "test";
    if (!(is_product || is_ceph) || !(is_enterprise || is_other)) continue;
    // Ceph counts for the kind of repository, but can't stand in for the product's own one. So
    // "ceph-squid-enterprise" alone leaves has_product false.
    has_product |= is_product;
    has_enterprise |= is_enterprise;
    has_others |= is_other;
  }
  // The order is the precedence. "no-subscription" with "ceph-squid-enterprise" sets all three
  // flags: without a subscription the result is missing_subscription_for_enterprise, with one it
  // is non_production_ready. ok remains for enterprise repositories alone, with a subscription.
  if (!has_product) return no_product_repository;
  if (has_enterprise && !subscription_active) return missing_subscription_for_enterprise;
  return has_others ? non_production_ready : ok;
}

}  // namespace server::remote_updates

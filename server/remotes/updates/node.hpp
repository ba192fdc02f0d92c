// The packages of one node of a remote. Clusters and backup servers are asked in different ways, and answer alike.
#pragma once
#include "apt/records.hpp"
#include "client/requester.hpp"
#include "zek-api-types/updates.hpp"

namespace server::remote_updates {

class NodePackages {
 public:
  virtual ~NodePackages() = default;

  virtual Async<std::vector<apt::APTUpdateInfo>> list_updates() const = 0;
  virtual Async<std::vector<zek::PackageVersion>> get_main_package_versions() const = 0;
  virtual Async<apt::APTRepositoriesResult> get_repositories() const = 0;
  virtual Async<bool> has_active_subscription() const = 0;
  virtual Async<std::string> get_changelog(std::string name, std::optional<std::string> version) const = 0;
  virtual Async<std::string> update_database() const = 0;  // the identifier of the remote's task
};

std::unique_ptr<const NodePackages> packages_of(zek::RemoteType type, std::shared_ptr<client::ApiRequester> remote,
                                                std::string node);

struct NodeUpdateState {
  std::vector<apt::APTUpdateInfo> updates;
  zek::NodeUpdateSummary summary;
};
Async<NodeUpdateState> list_node_updates_and_status(std::unique_ptr<const NodePackages> packages);

zek::ProductRepositoryStatus classify_repository_status(const apt::APTRepositoriesResult& repositories,
                                                        bool subscription_active);

}  // namespace server::remote_updates

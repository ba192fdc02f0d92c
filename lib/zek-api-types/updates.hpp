// What the console remembers about the packages of the remotes' nodes.
#pragma once
#include "schema/record.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek {

struct PackageVersion {
  std::string package, version;

  static const schema::RecordOf<PackageVersion> record;
};

enum class NodeUpdateStatus { success, error };
constexpr auto words(NodeUpdateStatus) { return schema::enumeration({{"success"}, {"error"}}); }

// Whether a node gets its packages from where it should.
enum class ProductRepositoryStatus {
  ok,
  non_production_ready,
  missing_subscription_for_enterprise,
  no_product_repository,
  error
};
constexpr auto words(ProductRepositoryStatus) {
  return schema::enumeration({{"ok"},
                              {"non-production-ready"},
                              {"missing-subscription-for-enterprise"},
                              {"no-product-repository"},
                              {"error"}});
}

// A node that couldn't be asked has a message and nothing else.
struct NodeUpdateSummary {
  std::uint32_t number_of_updates = 0;
  std::int64_t last_refresh = 0;
  NodeUpdateStatus status = NodeUpdateStatus::error;
  std::optional<std::string> status_message;
  std::vector<PackageVersion> versions;  // of the remote's product
  ProductRepositoryStatus repository_status = ProductRepositoryStatus::error;

  static const schema::RecordOf<NodeUpdateSummary> record;
};

enum class UpdateSummaryStatus { success, error, unknown };
constexpr auto words(UpdateSummaryStatus) { return schema::enumeration({{"success"}, {"error"}, {"unknown"}}); }

struct RemoteUpdateSummary {
  std::map<std::string, NodeUpdateSummary> nodes;
  RemoteType remote_type;
  UpdateSummaryStatus status;  // of the remote as a whole: single nodes may still have failed

  static const schema::RecordOf<RemoteUpdateSummary> record;
};

struct UpdateSummary {
  std::map<std::string, RemoteUpdateSummary> remotes;

  static const schema::RecordOf<UpdateSummary> record;
};

}  // namespace zek

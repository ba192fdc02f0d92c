// How the console fares with collecting what the remotes measure.
#include "server/api/remotes/remotes.hpp"
#include "server/metric_collection/collection.hpp"

using namespace router;
using namespace schema;
using namespace server::metric_collection;

namespace api {
namespace {

struct TriggerCollection {
  std::optional<std::string> remote;

  static constexpr auto fields() { return Fields{field<&TriggerCollection::remote>(zek_config::Remote::kId)}; }
};

std::vector<MetricCollectionStatus> get_status(NoParameters, RpcEnvironment) { return read_metric_collection_status(); }

Async<void> trigger(TriggerCollection parameters, RpcEnvironment) {
  return trigger_metric_collection(std::move(parameters.remote));
}

}  // namespace

static constexpr ApiMethod kStatus = api_method<get_status>({.description = "Read metric collection status."});
static constexpr ApiMethod kTrigger = api_method<trigger>(
    {.description = "Trigger metric collection for a provided remote or for all remotes if no remote is passed."});

static constexpr auto kBranches = branches({{"status", &on_get<kStatus>}, {"trigger", &on_post<kTrigger>}});

constinit const Router metric_collection{.branches = kBranches};

}  // namespace api

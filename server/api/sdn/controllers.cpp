/*
 * Answers GET with the SDN controllers of several clusters in one list. The handler gives the
 * wanted remotes to list_on_clusters, which picks the clusters the caller may see, asks them and
 * puts the remote's name beside each object. The other filters travel inside the lambda and are
 * applied by the clusters themselves. The route admits anybody because privileges are checked in
 * that shared function.
 */
#include "server/api/sdn/lists.hpp"
#include "server/api/sdn/sdn.hpp"
#include "vxq-client/sdn.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct ListControllers : ListOnClusters {
  std::optional<vxq::ListControllersType> ty;

  static constexpr auto fields() {
    return Fields{ListOnClusters::fields(), field<&ListControllers::ty>("Only list sdn controllers of specific type")};
  }
};

Async<std::vector<OnCluster<vxq::SdnController>>> list_controllers(ListControllers wanted, RpcEnvironment env) {
  // The lambda keeps its own copy of `wanted`, so the filters don't depend on this frame's
  // parameter when it is called.
  return list_on_clusters<vxq::SdnController>(
      "controllers", wanted.remotes, std::move(env), [=](const vxq::VxqClient& cluster) {
        return cluster(vxq::list_sdn_controllers, wanted.pending, wanted.running, wanted.ty);
      });
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_controllers>(
    {.description = "Query controllers of remotes with optional filtering options",
     .access = &anybody,
     .access_description = "The user needs to have at least the `Resource.Audit` privilege under `/resource`.\n"
                           "Only controllers from remotes for which the user has `Resource.Audit` on "
                           "`/resource/{remote_name}`\nwill be included in the returned list."});

constinit const Router sdn_controllers{.get = &kList};

}  // namespace api

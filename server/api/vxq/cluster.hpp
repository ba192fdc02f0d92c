// What the methods of one hypervisor cluster share. Most of them hand a single call on to it, and are one row in the
// table of their directory:
//
//   {"status", &cluster_get<"Get the node's status.", kMayAudit,
//                           [](const VxqClient& cluster, InNode at) { return cluster.get_node_status(at.node); }>},
//
// The parameters say what happens before the call: `remote` names the cluster; where there is a `target_endpoint`, only
// that node of it is asked; of a guest (`vmid`), the node is found unless it is given. A task that the call has started
// is answered as the console names it, and followed until it ends.
#pragma once
#include "access-control/user_info.hpp"
#include "router/router.hpp"
#include "schema/enumeration.hpp"
#include "server/connections.hpp"
#include "zek-api-types/remote_upid.hpp"
#include "zek-api-types/schemas.hpp"

namespace api {

using vxq::VxqClient;

struct InCluster {
  std::string remote;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&InCluster::remote>(zek_config::Remote::kId)};
  }
};
struct InNode : InCluster {
  std::string node;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InCluster::fields(), field<&InNode::node>(zek::kNode)};
  }
};
struct InNodes : InCluster {
  std::optional<std::string> node;  // all of them unless it is given

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InCluster::fields(), field<&InNodes::node>(zek::kNode)};
  }
};
struct InGuest : InNodes {
  std::uint32_t vmid = 0;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InNodes::fields(), field<&InGuest::vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1})};
  }
};

// Throws 404 "no such vmid".
Async<std::string> find_guest_node(VxqClient cluster, std::uint32_t vmid);

// Names a task that was started on the cluster; with tracking, the console also follows it until it ends.
enum class Tracking : std::uint8_t { on, off };
Async<zek::RemoteUpid> take_task(std::string remote, vxq::VxqUpid task, Tracking tracking);

// Throws 403 unless there may be something on the remote that the caller can see.
void check_list_access(const router::RpcEnvironment& env, std::string_view remote);

// Joins the lists of the nodes, which are asked one after another. The first failure ends it.
template <class List>
auto list_on_nodes(InNodes at, List list) -> std::invoke_result_t<List, const VxqClient&, std::string> {
  const VxqClient cluster = server::connect_to_cluster(at.remote);
  if (at.node) co_return co_await list(cluster, *at.node);
  typename std::invoke_result_t<List, const VxqClient&, std::string>::value_type all;
  for (const auto& each : co_await cluster.list_nodes())
    std::ranges::move(co_await list(cluster, each.node), std::back_inserter(all));
  co_return all;
}

namespace detail {

template <class>
struct Question;
template <class F, class R, class P>
struct Question<Async<R> (F::*)(const VxqClient&, P) const> {
  using Result = R;
  using Parameters = P;
};
template <auto Ask>
using QuestionOf = Question<decltype(&decltype(Ask)::operator())>;

template <class Parameters>
VxqClient connect(const Parameters& at) {
  if constexpr (requires { at.target_endpoint; })
    return server::connect_to_cluster_endpoint(at.remote, at.target_endpoint);
  else
    return server::connect_to_cluster(at.remote);
}

template <class Result>
inline constexpr bool kStartsTask = std::same_as<Result, vxq::VxqUpid>;

template <auto Ask, Tracking tracking, class Result = QuestionOf<Ask>::Result>
Async<std::conditional_t<kStartsTask<Result>, zek::RemoteUpid, Result>> ask(typename QuestionOf<Ask>::Parameters at,
                                                                            router::RpcEnvironment) {
  const VxqClient cluster = connect(at);
  if constexpr (requires { at.vmid; })
    if (!at.node) at.node = co_await find_guest_node(cluster, at.vmid);
  if constexpr (kStartsTask<Result>)
    co_return co_await take_task(at.remote, co_await Ask(cluster, at), tracking);
  else
    co_return co_await Ask(cluster, std::move(at));
}

}  // namespace detail

template <schema::Literal Description, const router::Permission& Access, auto Ask, Tracking tracking = Tracking::on>
inline constexpr router::ApiMethod cluster_method =
    router::api_method<detail::ask<Ask, tracking>>({.description = Description.view(), .access = &Access});

template <schema::Literal Description, const router::Permission& Access, auto Ask>
inline constexpr router::Router cluster_get{.get = &cluster_method<Description, Access, Ask>};

template <schema::Literal Description, const router::Permission& Access, auto Ask, Tracking tracking = Tracking::on>
inline constexpr router::Router cluster_post{.post = &cluster_method<Description, Access, Ask, tracking>};

}  // namespace api

// The methods of one remote. Most of them hand a single call on to it, and are one row in the table of their branch:
//
//   {"status", &remote_get<"Get the node's status.", kMayAuditNode, hand_on<vxq::get_node_status>>},
//
// The parameters are those that the call names in braces, and its record. Where a method does more than that, a lambda
// stands in place of hand_on:
//
//   [](const VxqClient& cluster, InNode at) { return cluster(vxq::list_node_tasks, at.node, {}); }
//
// The parameters say what happens before the call: `remote` names the remote; where there is a `target_endpoint`, only
// that node of it is asked; of a guest (`vmid`), the node is found unless it is given. A task that the call has started
// is answered as the console names it, and followed until it ends.
#pragma once
#include "access-control/user_info.hpp"
#include "dqz-client/client.hpp"
#include "identity/upid.hpp"
#include "router/router.hpp"
#include "server/api/places.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/patience.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/nodes.hpp"
#include "zek-api-types/remote_upid.hpp"

namespace api {

using dqz::DqzClient;
using vxq::VxqClient;

// Throws 404 "no such vmid". All who ask at once, the cluster or the same endpoint of it, share its list of guests; who
// is about to change something shares it only with his like, since they wait longer.
enum class Purpose : std::uint8_t { reading, change };
Async<std::string> find_guest_node(std::string remote, VxqClient cluster, std::uint32_t vmid, Purpose purpose,
                                   std::string endpoint = "");

// Names a task that was started on the remote; with tracking, the console also follows it until it ends.
enum class Tracking : std::uint8_t { on, off };
Async<zek::RemoteUpid> take_task(std::string remote, std::string task, Tracking tracking);

// Throws 403 unless there may be something on the remote that the caller can see.
void check_list_access(const router::RpcEnvironment& env, std::string_view remote);

// Joins the lists of all nodes but those that the cluster itself says are away.
template <class List>
auto list_on_nodes(InNodes at, List list) -> std::invoke_result_t<List, const VxqClient&, std::string> {
  if (at.node) co_return co_await list(server::connect_to_cluster(at.remote), *at.node);
  const auto patience = server::Patience::with_one();
  const VxqClient cluster(patience.connect(server::configured_remote(at.remote, zek::RemoteType::vxq)));
  const auto names = co_await server::list_cluster_nodes(cluster, server::Nodes::online);
  auto lists = co_await async::on_all(names, [&](const std::string& node) { return list(cluster, node); });
  typename std::invoke_result_t<List, const VxqClient&, std::string>::value_type all;
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (lists[i])
      std::ranges::move(*lists[i], std::back_inserter(all));
    else if (!server::is_away(lists[i].error()))
      throw Error("node '{}' of remote '{}': {}", names[i], at.remote, message_of(lists[i].error()));
  }
  co_return all;
}

namespace detail {

template <class>
struct Question;
template <class F, class R, class C, class P>
struct Question<Async<R> (F::*)(const C&, P) const> {
  using Client = C;
  using Result = R;
  using Parameters = P;
};
template <auto Ask>
using QuestionOf = Question<decltype(&decltype(Ask)::operator())>;

template <class Client, class Parameters>
Client connect(const Parameters& at) {
  if constexpr (std::same_as<Client, DqzClient>)
    return DqzClient(server::connect_to_backup_server(at.remote));
  else if constexpr (requires { at.target_endpoint; })
    return server::connect_to_cluster_endpoint(at.remote, at.target_endpoint);
  else
    return server::connect_to_cluster(at.remote);
}

template <class Result>
inline constexpr bool kStartsTask = std::same_as<Result, vxq::VxqUpid> || std::same_as<Result, identity::Upid>;

template <auto Ask, Tracking tracking, class Result = QuestionOf<Ask>::Result>
Async<std::conditional_t<kStartsTask<Result>, zek::RemoteUpid, Result>> ask(typename QuestionOf<Ask>::Parameters at,
                                                                            router::RpcEnvironment) {
  const auto remote = connect<typename QuestionOf<Ask>::Client>(at);
  if constexpr (requires { at.vmid; }) {
    std::string endpoint;
    if constexpr (requires { at.target_endpoint; }) endpoint = at.target_endpoint.value_or("");
    if (!at.node) {
      const auto purpose = kStartsTask<Result> ? Purpose::change : Purpose::reading;
      at.node = co_await find_guest_node(at.remote, remote, at.vmid, purpose, std::move(endpoint));
    }
  }
  if constexpr (kStartsTask<Result>)
    co_return co_await take_task(at.remote, (co_await Ask(remote, at)).to_string(), tracking);
  else
    co_return co_await Ask(remote, std::move(at));
}

}  // namespace detail

// The place that a call names in braces, and its record beside it.
template <const auto& Call>
using PlaceOf = std::conditional_t<Call.text.contains("{vmid}"), InGuest,
                                   std::conditional_t<Call.text.contains("{node}"), InNode, InRemote>>;

template <class Place, class Body>
struct HandedOn : Place {
  schema::OtherMembers body;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{Place::fields(), others<&HandedOn::body>(&describe<Body>::record.schema)};
  }
};

template <class>
struct CallOf;
template <class Remote, class R, class... A>
struct CallOf<const client::Call<Remote, R(A...)>&> {
  using Client = client::Client<Remote>;
  using Last = decltype((std::type_identity<void>(), ..., std::type_identity<A>()))::type;
  static constexpr bool has_body = client::is_body<Last>;
};

template <const auto& Call, class Place>
JsonValue places_of(const Place& at) {
  static_assert(client::has_places_of<Place>(Call.text),
                "the path of the call has a name in braces that is no parameter");
  return schema::to_value(at);
}

template <const auto& Call, class Place = PlaceOf<Call>, class C = CallOf<decltype(Call)>>
inline constexpr auto hand_on =
    [](const typename C::Client& remote, Place at) { return remote.hand_on(Call, places_of<Call>(at), std::nullopt); };
template <const auto& Call, class Place, class C>
  requires C::has_body
inline constexpr auto hand_on<Call, Place, C> =
    [](const typename C::Client& remote, HandedOn<Place, typename C::Last> at) {
      // What the caller typed goes out as the record writes it.
      const auto body = schema::from_value<typename C::Last>(JsonValue(at.body));
      return remote.hand_on(Call, places_of<Call, Place>(at), schema::to_value(body));
    };

template <schema::Literal Description, const router::Permission& Access, auto Ask, Tracking tracking = Tracking::on>
inline constexpr router::ApiMethod remote_method =
    router::api_method<detail::ask<Ask, tracking>>({.description = Description.view(), .access = &Access});

template <schema::Literal Description, const router::Permission& Access, auto Ask>
inline constexpr router::Router remote_get{.get = &remote_method<Description, Access, Ask>};

template <schema::Literal Description, const router::Permission& Access, auto Ask, Tracking tracking = Tracking::on>
inline constexpr router::Router remote_post{.post = &remote_method<Description, Access, Ask, tracking>};

template <schema::Literal Description, const router::Permission& Access, auto Ask>
inline constexpr router::Router remote_put{.put = &remote_method<Description, Access, Ask>};

}  // namespace api

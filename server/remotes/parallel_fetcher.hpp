// Asks many remotes at once and keeps apart what each of them answers, so that one which fails or hangs takes nothing
// from the others.
#pragma once
#include <map>

#include "async/semaphore.hpp"
#include "zek-config/remotes.hpp"

namespace server {

inline constexpr std::size_t kCallsAtOnce = 20, kCallsAtOncePerRemote = 5;

template <class T>
struct NodeResult {
  std::string node;
  std::expected<T, std::exception_ptr> result;
  std::chrono::steady_clock::duration call_duration;
};

// Those of all nodes, in the order in which they came in, or why the nodes could not be listed.
template <class T>
using RemoteResult = std::expected<std::vector<NodeResult<T>>, std::exception_ptr>;

template <class Outcome>
struct Fetched {
  zek_config::RemoteType type;
  Outcome outcome;
};
template <class Outcome>
using FetchResults = std::map<std::string, Fetched<Outcome>>;  // by the id of the remote

// The names of a cluster's nodes as it lists them itself. A backup server is the single node "localhost".
Async<std::vector<std::string>> list_node_names(zek_config::Remote remote);

namespace detail {

using zek_config::Remote;
using Permit = async::Semaphore::Permit;

template <class Call>
using Answer = std::invoke_result_t<const Call&, Remote, std::string>::value_type;

template <class Call>
Async<NodeResult<Answer<Call>>> call_node(const Call& call, Remote remote, std::string node) {
  const auto start = std::chrono::steady_clock::now();
  std::expected<Answer<Call>, std::exception_ptr> result = std::unexpected(nullptr);
  try {
    if constexpr (std::is_void_v<Answer<Call>>) {
      co_await call(std::move(remote), node);
      result.emplace();
    } else {
      result = co_await call(std::move(remote), node);
    }
  } catch (...) {
    result = std::unexpected(std::current_exception());
  }
  co_return NodeResult<Answer<Call>>{std::move(node), std::move(result), std::chrono::steady_clock::now() - start};
}

// The permit of the remote comes first: a node that waits for it keeps no other remote waiting.
template <class Call>
Async<void> call_one_of_many(const Call& call, const Remote& remote, std::string node, async::Semaphore all,
                             async::Semaphore own, Permit permit, std::vector<NodeResult<Answer<Call>>>& results) {
  const Permit own_permit = co_await own.acquire();
  if (!permit) permit = co_await all.acquire();
  results.push_back(co_await call_node(call, remote, std::move(node)));
}

template <class Call, class List>
Async<RemoteResult<Answer<Call>>> call_all_nodes(const Call& call, const List& list, const Remote& remote,
                                                 async::Semaphore all) {
  Permit permit = co_await all.acquire();
  std::vector<Async<std::vector<std::string>>> listing;  // unlike a catch, this lets a cancellation pass
  listing.push_back(list(remote));
  const auto nodes = std::move((co_await async::all(std::move(listing))).front());
  if (!nodes) co_return std::unexpected(nodes.error());
  const async::Semaphore own(kCallsAtOncePerRemote);
  std::vector<NodeResult<Answer<Call>>> results;
  std::vector<Async<void>> calls;
  for (const std::string& node : *nodes)  // the first one goes on with the permit of the listing
    calls.push_back(call_one_of_many(call, remote, node, all, own, std::exchange(permit, nullptr), results));
  permit.reset();
  co_await async::all(std::move(calls));
  co_return results;
}

template <class Call>
Async<NodeResult<Answer<Call>>> call_remote(const Call& call, const Remote& remote, async::Semaphore all) {
  const Permit permit = co_await all.acquire();
  co_return co_await call_node(call, remote, "localhost");
}

// The outcome of one coroutine for each remote.
template <class Outcome>
Async<FetchResults<Outcome>> gather(const std::vector<Remote>& remotes, auto act) {
  auto outcomes = co_await async::on_all(remotes, std::move(act));
  FetchResults<Outcome> results;
  for (std::size_t i = 0; i < remotes.size(); ++i)
    results.insert({remotes[i].id, {remotes[i].type, std::move(outcomes[i].value())}});
  co_return results;
}

template <class Call, class List>
Async<FetchResults<RemoteResult<Answer<Call>>>> run_on_all_nodes(std::vector<Remote> remotes, Call call, List list) {
  const async::Semaphore all(kCallsAtOnce);
  co_return co_await gather<RemoteResult<Answer<Call>>>(
      remotes, [&](const Remote& remote) { return call_all_nodes(call, list, remote, all); });
}

}  // namespace detail

// Calls `call(Remote, std::string node)`, a coroutine, for every node of every remote: at most 20 at once, 5 of them
// for one remote. What it has captured lives until all calls have ended. Only the clients' time limits apply.
template <class Call>
auto run_on_all_nodes(std::vector<zek_config::Remote> remotes, Call call) {
  return detail::run_on_all_nodes(std::move(remotes), std::move(call), list_node_names);
}

// The same for the nodes of one remote. Those who ask several share the permits of `all`.
template <class Call>
Async<RemoteResult<detail::Answer<Call>>> run_on_nodes(zek_config::Remote remote, Call call, async::Semaphore all) {
  co_return co_await detail::call_all_nodes(call, list_node_names, remote, all);
}

// The same as the first, once for each remote; the node is "localhost".
template <class Call>
Async<FetchResults<NodeResult<detail::Answer<Call>>>> run_on_all_remotes(std::vector<zek_config::Remote> remotes,
                                                                         Call call) {
  const async::Semaphore all(kCallsAtOnce);
  co_return co_await detail::gather<NodeResult<detail::Answer<Call>>>(
      remotes, [&](const zek_config::Remote& remote) { return detail::call_remote(call, remote, all); });
}

}  // namespace server

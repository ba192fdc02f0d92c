#include "client/multi_client.hpp"

#include "client/client_error.hpp"
#include "logging/log.hpp"

namespace client {

static constexpr std::chrono::seconds kVersionTime(5);

static bool node_failed(const ClientError& error) {
  return error.kind == ClientError::Client || error.kind == ClientError::TimedOut || error.kind == ClientError::Connect;
}

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known)
    : nodes_(std::move(nodes)), known_(std::move(known)) {}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  const auto start = std::chrono::steady_clock::now();
  try {
    auto answer = co_await ask<CollectedResponse>(path, method == "GET",
                                                  [&](StreamRequester& node) { return node.call(method, path, body); });
    known_->note_outcome(path, start, nullptr);
    co_return answer;
  } catch (const std::exception&) {
    known_->note_outcome(path, start, std::current_exception());
    throw;
  }
}

Async<http::Response> MultiClient::call_streaming(std::string path) {
  co_return co_await ask<http::Response>(path, true, [&](StreamRequester& node) { return node.call_streaming(path); });
}

Async<std::shared_ptr<http::Stream>> MultiClient::open_websocket(std::string path) {
  co_return co_await ask<std::shared_ptr<http::Stream>>(
      path, true, [&](StreamRequester& node) { return node.open_websocket(path); });
}

template <class T>
Async<T> MultiClient::ask(std::string path, bool reads, std::function<Async<T>(StreamRequester&)> question) {
  std::vector<bool> tried(nodes_.size());
  Choice choice = choose(tried, co_await unreachable()).value();
  while (true) {
    const auto [node, doubtful] = choice;
    tried[node] = true;
    std::optional<T> answer;
    std::optional<ClientError> failure;
    try {
      answer = co_await question(*nodes_[node].client);
    } catch (const ClientError& error) {
      failure = error;
    }

    if (!failure || !node_failed(*failure)) {
      if (doubtful) {
        current_ = node;
        co_await report(node, std::nullopt);
      }
      if (failure) throw *failure;
      co_return std::move(*answer);
    }

    if (failure->kind == ClientError::TimedOut && co_await tells_version(node)) throw *failure;

    // Others shouldn't start on this node while its failure is being written down.
    std::size_t here = node, next = (node + 1) % nodes_.size();
    current_.compare_exchange_strong(here, next);
    co_await report(node, failure->message());
    const auto another = choose(tried, co_await unreachable());
    if (another) current_.compare_exchange_strong(next, another->node);
    const bool goes_on = another && (reads || failure->kind == ClientError::Connect);
    logging::debug("client error on request {}, {} - {}", path, goes_on ? "trying another node" : "giving up",
                   failure->message());
    if (!goes_on) throw *failure;
    choice = *another;
  }
}

std::optional<MultiClient::Choice> MultiClient::choose(const std::vector<bool>& tried,
                                                       const std::set<std::string>& unreachable) const {
  std::optional<Choice> last_resort;
  for (std::size_t i = 0; i < nodes_.size(); ++i) {
    const std::size_t node = (current_ + i) % nodes_.size();
    if (tried[node]) continue;
    if (!unreachable.contains(nodes_[node].host)) return Choice{node};
    if (!last_resort) last_resort = Choice{node, true};
  }
  return last_resort;
}

Async<bool> MultiClient::tells_version(std::size_t node) const {
  try {
    co_await async::with_time_limit(kVersionTime, nodes_[node].client->call("GET", "/api2/extjs/version", {}));
    co_return true;
  } catch (const std::exception&) {
    co_return false;
  }
}

// No request fails because these can't be read or written.

Async<std::set<std::string>> MultiClient::unreachable() const {
  return async::blocking([known = known_] {
    try {
      return known->unreachable();
    } catch (const std::exception&) {
      return std::set<std::string>();
    }
  });
}

Async<void> MultiClient::report(std::size_t node, std::optional<std::string> failure) const {
  return async::blocking([known = known_, host = nodes_[node].host, failure = std::move(failure)] {
    try {
      known->set_reachable(host, failure);
    } catch (const std::exception&) {
    }
  });
}

}  // namespace client

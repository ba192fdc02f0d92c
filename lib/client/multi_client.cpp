#include "client/multi_client.hpp"

#include "client/client_error.hpp"
#include "logging/log.hpp"

namespace client {

static constexpr std::chrono::seconds kBetweenSigns(1), kVersionTime(3);

static bool node_failed(const ClientError& error) {
  return error.kind == ClientError::Client || error.kind == ClientError::TimedOut || error.kind == ClientError::Connect;
}

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known)
    : nodes_(std::move(nodes)), known_(std::move(known)) {}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  co_return co_await ask<CollectedResponse>(path, method == "GET",
                                            [&](StreamRequester& node) { return node.call(method, path, body); });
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
  std::set<std::string> away = co_await unreachable();
  Choice choice = choose(tried, away).value();
  while (true) {
    const auto [node, doubtful] = choice;
    tried[node] = true;
    std::optional<T> answer;
    std::optional<ClientError> failure;
    try {
      const auto next = choose(tried, away);
      const bool is_replaceable = next && !next->doubtful;
      auto asked = question(*nodes_[node].client);
      answer = co_await (reads ? while_alive(node, is_replaceable, std::move(asked)) : std::move(asked));
    } catch (const ClientError& error) {
      failure = error;
    }

    if (!failure || !node_failed(*failure)) {
      known_->note_answer();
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
    away = co_await unreachable();
    const auto another = choose(tried, away);
    if (another) current_.compare_exchange_strong(next, another->node);
    const bool goes_on = another && (reads || failure->kind == ClientError::Connect);
    logging::debug("client error on request {}, {} - {}", path, goes_on ? "trying another node" : "giving up",
                   failure->message());
    if (!goes_on) throw *failure;
    choice = *another;
  }
}

// Who is the only one left is waited for without a sign of life, too; any sign tells that the remote is there.
template <class T>
Async<T> MultiClient::while_alive(std::size_t node, bool is_replaceable, Async<T> answer) {
  const auto look_for_signs = [=, this]() -> Async<void> {
    do co_await async::sleep(kBetweenSigns);
    while (co_await tells_version(node) || !is_replaceable);
  };
  auto first = co_await async::race(std::move(answer), look_for_signs());
  if (first.index() == 1) throw ClientError(ClientError::Client, "the node gives no sign of life");
  co_return std::get<0>(std::move(first));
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

static Async<bool> ask_version(std::shared_ptr<StreamRequester> node, std::shared_ptr<Reachability> known) {
  try {
    co_await async::with_time_limit(kVersionTime, node->call("GET", "/api2/extjs/version", {}));
  } catch (const async::TimedOut&) {
    co_return false;
  } catch (const Error& error) {  // a refusal is a sign of life as well
    const auto* failure = dynamic_cast<const ClientError*>(&error);
    if (failure && node_failed(*failure)) co_return false;
  }
  known->note_answer();
  co_return true;
}

Async<bool> MultiClient::tells_version(std::size_t node) {
  co_return *co_await versions_.get(ask_version(nodes_[node].client, known_), nodes_[node].host);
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

#include "client/multi_client.hpp"

#include "client/client_error.hpp"
#include "http/client.hpp"
#include "logging/log.hpp"

namespace client {

static constexpr std::chrono::seconds kVersionTime(5);

// A certificate that isn't accepted is no failure of the node: somebody must look at it.
static bool node_failed(const ClientError& error) {
  const auto* tls = find_error<http::TlsError>(error.cause());
  return error.kind == ClientError::Client || error.kind == ClientError::TimedOut ||
         (error.kind == ClientError::Connect && !(tls && tls->untrusted));
}

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known)
    : nodes_(std::move(nodes)), known_(std::move(known)) {}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  std::vector<bool> tried(nodes_.size());
  Choice choice = choose(tried, co_await unreachable()).value();
  while (true) {
    const auto [node, doubtful] = choice;
    tried[node] = true;
    std::optional<CollectedResponse> response;
    std::optional<ClientError> failure;
    try {
      response = co_await nodes_[node].client->call(method, path, body);
    } catch (const ClientError& error) {
      failure = error;
    }

    if (!failure || !node_failed(*failure)) {
      if (doubtful) {
        logging::error("marking {} as reachable again!", nodes_[node].host);
        current_ = node;
        co_await report(node, true);
      }
      if (failure) throw *failure;
      co_return std::move(*response);
    }

    if (failure->kind == ClientError::TimedOut && co_await tells_version(node)) throw *failure;

    // Others shouldn't start on this node while its failure is being written down.
    std::size_t here = node, next = (node + 1) % nodes_.size();
    current_.compare_exchange_strong(here, next);
    co_await report(node, false);
    logging::error("marking client {} as unreachable", nodes_[node].host);
    const auto another = choose(tried, co_await unreachable());
    if (another) current_.compare_exchange_strong(next, another->node);
    const bool goes_on = another && (method == "GET" || failure->kind == ClientError::Connect);
    logging::error("client error on request {}, {} - {}", path, goes_on ? "trying another remote" : "giving up",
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
    logging::error("skipping host {} - marked unreachable", nodes_[node].host);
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

Async<void> MultiClient::report(std::size_t node, bool reachable) const {
  return async::blocking([known = known_, host = nodes_[node].host, reachable] {
    try {
      known->set_reachable(host, reachable);
    } catch (const std::exception&) {
    }
  });
}

}  // namespace client

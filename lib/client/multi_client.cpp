#include "client/multi_client.hpp"

#include "logging/log.hpp"

namespace client {

// How long one without a sign of life is waited for: a node while there are others, and the remote. Where an answer
// takes longer than a while, the next node is asked, too, and those who come later begin there.
static constexpr std::chrono::seconds kForNode(4), kForRemote(10), kWhile(5);
static constexpr std::chrono::seconds kBetweenLooks(1);

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known)
    : known_(known), signs_(std::make_shared<SignsOfLife>(std::move(nodes), std::move(known))) {}

Async<CollectedResponse> MultiClient::read(std::string path) {
  co_return co_await ask<CollectedResponse>(path, true, [&](StreamRequester& node) { return node.read(path); });
}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  co_return co_await ask<CollectedResponse>(path, false,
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
  if (const auto silence = signs_->silence(); silence && reads) throw *silence;
  const auto start = Clock::now();
  std::vector<bool> tried(nodes_.size());
  std::set<std::string> away = co_await unreachable();
  Choice choice = choose(tried, away).value();
  while (true) {
    const auto [node, doubtful] = choice;
    tried[node] = true;
    std::optional<T> answer;
    std::optional<ClientError> failure;
    try {
      auto next = choose(tried, away);
      if (next && next->doubtful) next.reset();
      answer = co_await (reads ? while_hopeful(node, next, start, question) : question(*nodes_[node].client));
    } catch (const ClientError& error) {
      failure = error;
    }

    if (!failure || !node_failed(*failure)) {
      signs_->note(node);
      if (doubtful) {
        current_ = node;
        co_await report(node, std::nullopt);
      }
      if (failure) throw *failure;
      co_return std::move(*answer);
    }

    leave(node);  // others shouldn't start on it while its failure is being written down
    if (failure->kind == ClientError::TimedOut && !co_await find_failure(nodes_[node].client)) throw *failure;
    co_await report(node, failure->message());
    away = co_await unreachable();
    const auto another = choose(tried, away);
    const bool goes_on = another && (reads || failure->kind == ClientError::Connect);
    logging::debug("client error on request {}, {} - {}", path, goes_on ? "trying another node" : "giving up",
                   failure->message());
    if (!goes_on) {
      if (signs_->last() < start && Clock::now() - start > kBetweenLooks) signs_->begin_silence(*failure);
      throw *failure;
    }
    choice = *another;
  }
}

template <class T>
Async<T> MultiClient::while_hopeful(std::size_t node, std::optional<Choice> next, Clock::time_point start,
                                    const std::function<Async<T>(StreamRequester&)>& question) {
  const auto ask_next_or_lose_hope = [&, this]() -> Async<T> {
    const async::Loop loop = co_await boost::asio::this_coro::executor;
    const auto begin = Clock::now();
    const bool is_last = !next;
    for (auto now = begin; is_last || now - std::max(begin, signs_->last(node)) < kForNode; now = Clock::now()) {
      if (signs_->silence() || now - std::max(start, signs_->last()) > kForRemote) break;
      if (now - begin > kWhile) {
        leave(node);
        try {
          if (const auto other = std::exchange(next, {}))
            co_return co_await while_hopeful(other->node, {}, start, question);
        } catch (const ClientError&) {  // the first may still answer
        }
      }
      co_await async::sleep(kBetweenLooks);
      signs_->look_for(node, loop);
    }
    throw ClientError(ClientError::Client, "the remote doesn't answer");
  };
  auto first = co_await async::race(question(*nodes_[node].client), ask_next_or_lose_hope());
  co_return first.index() == 0 ? std::get<0>(std::move(first)) : std::get<1>(std::move(first));
}

void MultiClient::leave(std::size_t node) { current_.compare_exchange_strong(node, (node + 1) % nodes_.size()); }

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

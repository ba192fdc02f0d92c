#include "client/multi_client.hpp"

#include "async/semaphore.hpp"
#include "logging/log.hpp"

namespace client {

// After how long without a byte, or without any sign of life, the next node is asked, too; and how long most looks for
// such a sign take.
static constexpr std::chrono::milliseconds kForNode(4'000), kForSilentNode(2'000), kLook(1'500);

// One node is asked, and perhaps others, too.
struct MultiClient::Pair {
  const std::string& host;
  const LatestPiece latest = no_piece_yet();  // of its answer
  bool is_other_asked = false;
  std::optional<ClientError> failure = {};  // of the first, which leaves it to them
};

template <class T>
struct MultiClient::Question {
  std::function<Async<T>(StreamRequester&, LatestPiece)> put;
  bool reads = true;
  bool hurries = true;  // waits only half as long for a remote that gives no sign of life
  Clock::time_point start = Clock::now();
  std::vector<Clock::time_point> left = {};  // when each node was given up; one that has answered since is asked again
  std::optional<ClientError> refusal = {};   // that one node alone has given
  bool is_settled = false;                   // by an answer, or a refusal that counts
};

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Health> health)
    : nodes_(std::move(nodes)), health_(std::move(health)), looks_(2 * nodes_.size()) {}

Async<CollectedResponse> MultiClient::read(std::string path, LatestPiece) {
  co_return co_await ask<CollectedResponse>(
      {.put = [=](StreamRequester& node, LatestPiece latest) { return node.read(path, latest); }});
}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  const bool reads = method == "GET";
  auto put = [=](StreamRequester& node, LatestPiece latest) {
    return reads ? node.read(path, latest) : node.call(method, path, body);
  };
  auto answer = co_await ask<CollectedResponse>({.put = std::move(put), .reads = reads, .hurries = false});
  if (!reads) health_->last_change = Clock::now();
  co_return answer;
}

Async<http::Response> MultiClient::call_streaming(std::string path) {
  co_return co_await ask<http::Response>(
      {.put = [=](StreamRequester& node, LatestPiece) { return node.call_streaming(path); }});
}

Async<std::shared_ptr<http::Stream>> MultiClient::open_websocket(std::string path) {
  co_return co_await ask<std::shared_ptr<http::Stream>>(
      {.put = [=](StreamRequester& node, LatestPiece) { return node.open_websocket(path); }});
}

template <class T>
Async<T> MultiClient::ask(Question<T> question) {
  while (const auto silence = question.reads ? health_->silence() : std::nullopt) {
    watch_silence();
    if (question.hurries || Clock::now() - question.start > kPatience) throw *silence;
    co_await async::sleep(kTurn);
  }
  question.left.resize(nodes_.size(), Clock::time_point::min());
  co_return co_await ask_next(question, false);
}

// Another node may know better than one that refuses the token, lacks the right or has lost its cluster.
static bool is_doubtful(const ClientError& refusal) {
  const int status = refusal.api_status;
  return refusal.kind == ClientError::Unauthorized || status == 403 ||
         (status >= 500 && status < ClientError::kNodeIsAway);
}

template <class T>
Async<T> MultiClient::ask_next(Question<T>& question, bool is_beside_another) {
  std::optional<ClientError> failure;
  while (true) {
    const auto away = co_await unreachable();
    const auto node = choose(question.left, question.start, away);
    if (!node) break;
    const auto& [host, client] = nodes_[*node];
    const bool is_away = away.contains(host);
    if (is_away) look_for_signs(co_await boost::asio::this_coro::executor);  // perhaps a better one is back
    if (question.refusal && is_away && health_->last_answer(host) < question.start - kPatience) break;
    question.left[*node] = Clock::time_point::max();
    const auto begin = Clock::now();
    std::optional<T> answer;
    try {
      if (question.reads) {
        Pair pair{host};
        auto first = co_await async::race(ask_first(question, *client, pair), ask_others_meanwhile(question, pair));
        if (first.index() == 1) co_return std::get<1>(std::move(first));
        answer = std::get<0>(std::move(first));
      } else {
        answer = co_await question.put(*client, {});
      }
    } catch (const ClientError& error) {
      if (question.is_settled) throw;  // by another node
      failure = error;
    }

    if (answer || !node_failed(*failure)) {
      health_->note_answer(host);
      if (is_away) co_await report(*node, std::nullopt);
      question.is_settled = answer || question.refusal || !is_doubtful(*failure);
      const bool is_better = answer || is_beside_another;  // than one that says nothing
      const bool was_slow = question.reads && Clock::now() - begin > kPatience;
      if (question.is_settled && is_better) current_ = *node + was_slow;  // another one may be quicker
      if (answer) co_return std::move(*answer);
      if (!question.reads || question.is_settled) break;
      question.refusal = failure;
      continue;
    }
    if (question.reads && Clock::now() - question.start < kPatience) question.left[*node] = Clock::now() + kTurn;
    if (question.reads && health_->silence()) break;
    if (failure->kind == ClientError::TimedOut && !co_await find_failure(client, kLook)) break;
    co_await report(*node, failure->message());
    if (!question.reads && failure->kind != ClientError::Connect) break;
    logging::debug("client error, trying another node - {}", failure->message());
  }
  if (question.refusal) throw *question.refusal;
  if (question.reads) health_->note_failure(question.start, *failure);
  if (question.reads && health_->silence()) watch_silence();
  throw *failure;
}

template <class T>
Async<T> MultiClient::ask_first(Question<T>& question, StreamRequester& node, Pair& pair) {
  try {
    co_return co_await question.put(node, pair.latest);
  } catch (const ClientError& error) {
    if (!pair.is_other_asked || !(node_failed(error) || is_doubtful(error))) throw;
    pair.failure = error;
  }
  co_await async::Latch().wait();
  throw *pair.failure;
}

template <class T>
Async<T> MultiClient::ask_others_meanwhile(Question<T>& question, Pair& pair) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const auto begin = Clock::now();
  while (true) {
    co_await async::sleep(kTurn);
    const auto now = Clock::now();
    if (now - *pair.latest < kForNode) {  // its answer still comes
      health_->note_answer(pair.host);
      continue;
    }
    look_for_signs(loop);
    const auto heard = std::max(question.start, health_->last_answer());
    if (now - heard > (question.hurries ? 1 : 2) * kPatience) {
      health_->note_failure(heard, ClientError::no_answer());
      throw ClientError::no_answer();
    }
    if (question.refusal && now - begin > 2 * kForNode) throw ClientError::no_answer();
    const auto for_node = health_->last_answer(pair.host) < begin ? kForSilentNode : kForNode;
    const auto other = choose(question.left, begin);
    if (now - begin < for_node || !other || health_->last_answer(nodes_[*other].host) < begin) continue;
    pair.is_other_asked = true;
    try {
      co_return co_await ask_next(question, true);
    } catch (const ClientError&) {
      if (question.is_settled) throw;  // otherwise the first may still answer
    }
    pair.is_other_asked = false;
    if (pair.failure) throw *pair.failure;
  }
}

std::optional<std::size_t> MultiClient::choose(const std::vector<Clock::time_point>& left, Clock::time_point since,
                                               const std::set<std::string>& unreachable) const {
  std::optional<std::size_t> best;
  int least = 3;
  for (std::size_t i = 0; i < nodes_.size(); ++i) {
    const std::size_t node = (current_ + i) % nodes_.size();
    const std::string& host = nodes_[node].host;
    const auto last_answer = health_->last_answer(host);
    const int doubt = last_answer > since ? 0 : unreachable.contains(host) ? 2 : 1;
    if (last_answer < left[node] || doubt >= least) continue;
    best = node;
    least = doubt;
  }
  return best;
}

Async<std::optional<ClientError>> find_failure(std::shared_ptr<StreamRequester> node, Clock::duration patience) {
  try {
    co_await async::with_time_limit(patience, node->read("/api2/extjs/version"));
  } catch (const async::TimedOut&) {
    co_return ClientError::no_answer();
  } catch (const ClientError& error) {
    if (node_failed(error)) co_return error;
  } catch (const Error& error) {  // the daemon stops
    co_return ClientError(ClientError::Client, error.message());
  }
  co_return std::nullopt;
}

void MultiClient::look_for_signs(const async::Loop& loop) {
  for (std::size_t look = 0; look < looks_.size(); ++look) {
    const bool is_known = Clock::now() - health_->last_answer(nodes_[look % nodes_.size()].host) < kTurn;
    if (!is_known && !looks_[look].exchange(true)) async::spawn(loop, look_for_sign(shared_from_this(), look));
  }
}

Async<void> MultiClient::look_for_sign(std::shared_ptr<MultiClient> remote, std::size_t look) {
  static const async::Semaphore short_ones(80), patient_ones(20);
  const bool is_patient = look >= remote->nodes_.size();
  const std::size_t node = look % remote->nodes_.size();
  const auto start = Clock::now();
  const auto place = co_await (is_patient ? patient_ones : short_ones).acquire();
  if (Clock::now() - start > kTurn && !remote->health_->is_silence_wanted()) {  // nobody needs it any more
    remote->looks_[look] = false;
    co_return;
  }
  const Clock::duration patience = is_patient ? Clock::duration(kPatience) : kLook;
  const auto failure = co_await find_failure(remote->nodes_[node].client, patience);
  remote->looks_[look] = false;
  const bool is_silent = remote->health_->is_silence_wanted(failure);
  if (!failure) {
    if (is_silent) remote->current_ = node;  // the others may still be away
    remote->health_->note_answer(remote->nodes_[node].host);
    co_await remote->report(node, std::nullopt);
  }
}

void MultiClient::watch_silence() {
  if (!is_watched_.exchange(true)) async::spawn(watch(weak_from_this()));
}

Async<void> MultiClient::watch(std::weak_ptr<MultiClient> silent) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const auto look = [&] {
    const auto remote = silent.lock();
    if (!remote || !(remote->is_watched_ = remote->health_->is_silence_wanted())) return false;
    remote->look_for_signs(loop);
    return true;
  };
  while (look()) co_await async::sleep(kTurn);
}

// No request fails because these can't be read or written.

Async<std::set<std::string>> MultiClient::unreachable() const {
  return async::blocking([health = health_] {
    try {
      return health->unreachable();
    } catch (const std::exception&) {
      return std::set<std::string>();
    }
  });
}

Async<void> MultiClient::report(std::size_t node, std::optional<std::string> failure) const {
  return async::blocking([health = health_, host = nodes_[node].host, failure = std::move(failure)] {
    try {
      health->set_reachable(host, failure);
    } catch (const std::exception&) {
    }
  });
}

}  // namespace client

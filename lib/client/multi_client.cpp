/*
 * Puts a question to the nodes of a cluster until one gives an answer that counts. Reads go
 * through ask and ask_nodes, where each attempt races against ask_others_meanwhile, which starts a
 * nested ask_nodes on the same Question once another node shows life. Other calls go through the
 * plain loop in call. Both choose nodes with begin_attempt and tell Health what came of it. Beside
 * them, look_for_signs spawns version requests, whose answers end a silence and show which node is
 * worth asking.
 */
#include "client/multi_client.hpp"

#include "async/semaphore.hpp"
#include "logging/log.hpp"

namespace client {

// After how long without a byte, or without any sign of life, the next node is asked, too; and how long most looks for
// such a sign take.
static constexpr std::chrono::milliseconds kForNode(4'000), kForSilentNode(2'000), kLook(1'500);

// No question fails because files can't be read or written.
template <class F>
static Async<std::invoke_result_t<F>> harmless(F f) {
  return async::blocking([f = std::move(f)] {
    try {
      return f();
    } catch (const std::exception&) {
      // An empty result stands for a failure: if the unreachable hosts can't be read, no node
      // counts as unreachable.
      return std::invoke_result_t<F>();
    }
  });
}

// Shared by reference with nested runs of ask_nodes, so that a node under way in one isn't asked
// again by the other.
struct MultiClient::Question {
  Clock::duration grace{};  // that a remote without any sign of life gets beyond kPatience
  Clock::time_point start = Clock::now();
  // No entry means that the node may be asked at once, the greatest time that it may not be asked
  // again, and a time between that it must have answered something since then.
  std::map<std::size_t, Clock::time_point> ask_if_heard_since = {};  // each node
  std::optional<ClientError> failure = {};                           // the latest of a node that didn't answer
  std::optional<ClientError> refusal = {};                           // the first
  bool is_refused = false;                                           // for good: nobody else may know better
};

// One node is asked.
struct MultiClient::Attempt {
  std::size_t node;
  bool was_away;  // as far as was known
  Clock::time_point start = Clock::now();
  LatestPiece latest = no_piece_yet();             // of its answer
  std::optional<async::Latch> others_failed = {};  // where others are asked meanwhile
};

MultiClient::MultiClient(std::vector<Node> nodes, std::shared_ptr<Health> health)
    : nodes_(std::move(nodes)), health_(std::move(health)), short_looks_(nodes_.size()), long_looks_(nodes_.size()) {}

Async<CollectedResponse> MultiClient::read(std::string path, LatestPiece) {
  return ask<CollectedResponse>([=](StreamRequester& node, LatestPiece latest) { return node.read(path, latest); });
}

Async<http::Response> MultiClient::call_streaming(std::string path) {
  return ask<http::Response>([=](StreamRequester& node, LatestPiece) { return node.call_streaming(path); });
}

Async<std::shared_ptr<http::Stream>> MultiClient::open_websocket(std::string path) {
  return ask<std::shared_ptr<http::Stream>>(
      [=](StreamRequester& node, LatestPiece) { return node.open_websocket(path); });
}

Async<CollectedResponse> MultiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  const bool reads = method == "GET";
  const Put<CollectedResponse> put = [=](StreamRequester& node, LatestPiece latest) {
    return reads ? node.read(path, latest) : node.call(method, path, body);
  };
  // The grace lets such a read outlast a silence for up to 10 s, while the other reading methods
  // fail at once.
  if (reads) co_return co_await ask(put, kPatience);

  Question question;
  while (auto attempt = co_await begin_attempt(question)) {
    try {
      auto answer = co_await ask_node(put, *attempt);
      co_await note_answer(*attempt);
      current_ = attempt->node;
      health_->last_change = Clock::now();
      co_return answer;
    } catch (const ClientError& error) {
      // Only kept here, since co_await isn't allowed inside a catch block.
      question.failure = error;
    }
    // The report comes first, so that the node's state is noted even where the loop ends. Only
    // after Connect is it certain that nothing was sent; after another failure a second node might
    // do the same thing twice.
    if (!co_await report_if_away(*attempt, *question.failure) || question.failure->kind != ClientError::Connect) break;
  }
  throw *question.failure;
}

template <class T>
Async<T> MultiClient::ask(Put<T> put, Clock::duration grace) {
  Question question{.grace = grace};
  while (const auto silence = health_->silence()) {
    watch_silence();
    // With no grace this throws in the first round. Otherwise the silence is looked at again each
    // second until the grace is used up.
    if (Clock::now() - question.start >= grace) throw *silence;
    co_await async::sleep(kTurn);
  }
  if (auto answer = co_await ask_nodes(put, question)) co_return std::move(*answer);
  // One of them is set: there is at least one node, and the first attempt is never held back. A
  // refusal says more than a failed connection, so it goes first.
  throw *(question.refusal ? question.refusal : question.failure);
}

static bool others_may_know_better(const ClientError& failure) {
  // 403 and 500 send the question on to the next node; 404 and 595 are believed at once.
  const int status = failure.api_status;
  return node_failed(failure) || failure.kind == ClientError::Unauthorized || status == 403 ||
         (status >= 500 && status < ClientError::kNodeIsAway);  // it may have lost its cluster
}

// One after the other. Returns nothing where none has an answer.
template <class T>
Async<std::optional<T>> MultiClient::ask_nodes(const Put<T>& put, Question& question, bool is_beside_silent_one) {
  while (auto attempt = co_await begin_attempt(question)) {
    const auto prefer_it = [&] {
      const bool was_slow = Clock::now() - attempt->start > kPatience;  // another one may be quicker
      // May be one past the last node: with 3 nodes, a slow node 2 leaves 3, which begin_attempt
      // takes modulo 3 as node 0.
      current_ = attempt->node + was_slow;
    };
    std::optional<ClientError> failure;
    try {
      // The first to finish decides. What the others bring has been noted by their own ask_nodes,
      // and is empty where they were refused for good.
      auto first = co_await async::race(ask_node(put, *attempt), ask_others_meanwhile(put, question, *attempt));
      if (first.index() == 1) co_return std::get<1>(std::move(first));
      co_await note_answer(*attempt);
      prefer_it();
      co_return std::get<0>(std::move(first));
    } catch (const ClientError& error) {
      failure = error;
    }
    if (node_failed(*failure)) {
      question.failure = failure;
      // A node that fails 3 s after the start may be asked again once it has answered something at
      // 4 s or later. After 10 s it stays barred.
      if (Clock::now() - question.start < kPatience) question.ask_if_heard_since[attempt->node] = Clock::now() + kTurn;
      // A node that timed out but still tells its version isn't away: the question is slow, and
      // the next node isn't tried.
      if (health_->silence() || !co_await report_if_away(*attempt, *failure)) break;
    } else {
      co_await note_answer(*attempt);
      // Must come before the refusal is stored: the first 403 lets the search go on, the second
      // ends it.
      question.is_refused = question.refusal || !others_may_know_better(*failure);  // two are believed
      if (!question.refusal) question.refusal = failure;
      if (question.is_refused && is_beside_silent_one) prefer_it();
      if (question.is_refused) break;
    }
  }
  // Without a refusal at least one attempt has failed, so `failure` is set. A refusal shows that
  // the remote isn't silent.
  if (!question.refusal) health_->note_failure(question.start, *question.failure);
  if (health_->silence()) watch_silence();
  co_return std::nullopt;
}

Async<std::optional<MultiClient::Attempt>> MultiClient::begin_attempt(Question& question) {
  const auto unreachable = co_await harmless([health = health_] { return health->unreachable(); });
  std::map<int, std::size_t> left;  // by doubt: the first of those who share it
  for (std::size_t i = 0; i < nodes_.size(); ++i) {
    const std::size_t node = (current_ + i) % nodes_.size();
    // 0 has answered since the question began, 1 has nothing against it, 2 is unreachable. emplace
    // keeps the first node of each doubt, counted from current_: with nodes 1, 2, 0 in this order
    // and 1 unreachable, 2 is taken.
    const int doubt = last_answer(node) > question.start ? 0 : unreachable.contains(nodes_[node].host) ? 2 : 1;
    if (last_answer(node) >= question.ask_if_heard_since[node]) left.emplace(doubt, node);
  }
  if (left.empty()) co_return std::nullopt;
  const std::size_t node = left.begin()->second;
  const bool is_away = unreachable.contains(nodes_[node].host);
  if (is_away) look_for_signs(co_await boost::asio::this_coro::executor);  // perhaps a better one is back
  const bool is_long_away = is_away && last_answer(node) < question.start - kPatience;
  // A refusal is at hand, and a node unheard of since 10 s before the question isn't worth the
  // wait.
  if (question.refusal && is_long_away) co_return std::nullopt;
  question.ask_if_heard_since[node] = Clock::time_point::max();
  co_return Attempt{node, is_away};
}

template <class T>
Async<T> MultiClient::ask_node(const Put<T>& put, const Attempt& attempt) {
  std::optional<ClientError> failure;
  try {
    co_return co_await put(*nodes_[attempt.node].client, attempt.latest);
  } catch (const ClientError& error) {
    failure = error;
  }
  // Throwing now would end the race and lose the answer that others may be about to give. Where
  // they have none, the latch lets this failure out.
  if (attempt.others_failed && others_may_know_better(*failure)) co_await attempt.others_failed->wait();
  throw *failure;
}

template <class T>
Async<std::optional<T>> MultiClient::ask_others_meanwhile(const Put<T>& put, Question& question, Attempt& attempt) {
  while (true) {
    co_await wait_for_better_node(question, attempt);
    // A new latch for each round, in place before the others are asked, since ask_node looks for
    // it when it fails.
    attempt.others_failed.emplace();
    auto answer = co_await ask_nodes(put, question, true);
    if (answer || question.is_refused) co_return answer;
    attempt.others_failed->set();
  }
}

// Throws once nobody is worth waiting for.
Async<void> MultiClient::wait_for_better_node(Question& question, const Attempt& attempt) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  while (true) {
    co_await async::sleep(kTurn);
    const auto now = Clock::now();
    if (now - *attempt.latest < kForNode) {  // its answer still comes
      health_->note_answer(nodes_[attempt.node].host);
      continue;
    }
    look_for_signs(loop);
    // The wait counts from the last sign of any node, or from the start if that is later. It ends
    // after 10 s, or after 20 s for a GET through call.
    const auto heard = std::max(question.start, health_->last_answer());
    if (now - heard > kPatience + question.grace) {
      health_->note_failure(heard, ClientError::no_answer());
      throw ClientError::no_answer();
    }
    const auto waited = now - attempt.start;
    if (question.refusal && waited > 2 * kForNode) throw ClientError::no_answer();
    // A node that has answered nothing since the attempt began gets 2 s before others are asked,
    // one that has gets 4 s.
    if (waited < (last_answer(attempt.node) < attempt.start ? kForSilentNode : kForNode)) continue;
    // The attempt's own node can't pass: begin_attempt has set its time to the greatest there is.
    for (std::size_t node = 0; node < nodes_.size(); ++node)
      if (last_answer(node) > std::max(attempt.start, question.ask_if_heard_since[node])) co_return;
  }
}

// After the race with others: an answer that waited for the disk there could still lose to a refusal.
Async<void> MultiClient::note_answer(const Attempt& attempt) const {
  health_->note_answer(nodes_[attempt.node].host);
  if (attempt.was_away) co_await report(attempt.node, std::nullopt);
}

// Returns whether the node itself is away, and not only somebody behind it.
Async<bool> MultiClient::report_if_away(const Attempt& attempt, const ClientError& failure) const {
  if (!node_failed(failure)) {
    co_await note_answer(attempt);
    co_return false;
  }
  const auto& [host, client] = nodes_[attempt.node];
  // A timeout may be the fault of a slow question, so the version is asked for before the node is
  // called away.
  if (failure.kind == ClientError::TimedOut && !co_await find_failure(client, kLook)) co_return false;
  co_await report(attempt.node, failure.message());
  logging::debug("client error, node {} is away - {}", host, failure.message());
  co_return true;
}

Async<std::optional<ClientError>> find_failure(std::shared_ptr<StreamRequester> node, Clock::duration patience) {
  try {
    co_await async::with_time_limit(patience, node->read("/api2/extjs/version"));
  } catch (const async::TimedOut&) {
    co_return ClientError::no_answer();
  } catch (const ClientError& error) {
    // A node that refuses even this is there, so nothing speaks against it.
    if (node_failed(error)) co_return error;
  } catch (const Error& error) {  // the daemon stops
    co_return ClientError(ClientError::Client, error.message());
  }
  co_return std::nullopt;
}

void MultiClient::watch_silence() {
  if (!is_watched_.exchange(true)) async::spawn(watch(weak_from_this()));
}

Async<void> MultiClient::watch(std::weak_ptr<MultiClient> silent) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  while (auto remote = silent.lock()) {
    // Cleared together with the end of the silence, so that watch_silence can start a new watch
    // for the next one.
    const bool is_silent = remote->is_watched_ = remote->health_->is_silence_wanted();
    if (!is_silent) co_return;
    remote->look_for_signs(loop);
    // Let go before sleeping; otherwise the watch would keep the client alive.
    remote.reset();
    co_await async::sleep(kTurn);
  }
}

void MultiClient::look_for_signs(const async::Loop& loop) {
  for (std::size_t node = 0; node < nodes_.size(); ++node) {
    if (Clock::now() - last_answer(node) < kTurn) continue;
    // exchange returns the old value, so each node has at most one short and one long look under
    // way. The long one finds a node that needs more than 1.5 s to answer.
    if (!short_looks_[node].exchange(true)) async::spawn(loop, look_for_sign(shared_from_this(), node, kLook));
    if (!long_looks_[node].exchange(true)) async::spawn(loop, look_for_sign(shared_from_this(), node, kPatience));
  }
}

Async<void> MultiClient::look_for_sign(std::shared_ptr<MultiClient> remote, std::size_t node, Clock::duration time) {
  // Static, so clients share these places. Long looks have their own and can't hold up the short
  // ones.
  static const async::Semaphore short_ones(80), long_ones(20);
  const auto& [host, client] = remote->nodes_[node];
  const auto start = Clock::now();
  const auto place = co_await (time == kLook ? short_ones : long_ones).acquire();
  // Whoever waited a second or more for a place looks only if the silence still matters.
  const bool is_wanted = Clock::now() - start < kTurn || remote->health_->is_silence_wanted();
  const auto failure = is_wanted ? co_await find_failure(client, time) : ClientError::no_answer();
  (time == kLook ? remote->short_looks_ : remote->long_looks_)[node] = false;
  // Must be asked before note_answer below, which ends the silence.
  const bool is_silent = remote->health_->is_silence_wanted(failure);
  if (failure) co_return;
  if (is_silent) remote->current_ = node;  // the others may still be away
  remote->health_->note_answer(host);
  co_await remote->report(node, std::nullopt);
}

Async<void> MultiClient::report(std::size_t node, std::optional<std::string> failure) const {
  return harmless([health = health_, host = nodes_[node].host, failure] { health->set_reachable(host, failure); });
}

}  // namespace client

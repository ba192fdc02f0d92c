/*
 * Keeps the time of each node's last answer and asks silent nodes for their version. look_for()
 * starts a question, ask() carries it out, and note() records a sign of life, which also ends a
 * silence of the whole remote. While such a silence lasts, wait_for_end() has all nodes asked
 * again and again.
 */
#include "client/signs_of_life.hpp"

#include <algorithm>

namespace client {

static constexpr std::chrono::seconds kBetweenQuestions(1), kVersionTime(3);

bool node_failed(const ClientError& error) {
  return error.kind == ClientError::Client || error.kind == ClientError::TimedOut || error.kind == ClientError::Connect;
}

Async<std::optional<ClientError>> find_failure(std::shared_ptr<StreamRequester> node) {
  try {
    co_await async::with_time_limit(kVersionTime, node->read("/api2/extjs/version"));
  } catch (const async::TimedOut&) {
    co_return ClientError::no_answer();
  } catch (const ClientError& error) {
    // Other errors, such as a refusal with a status, fall through to "nothing": the node did
    // answer.
    if (node_failed(error)) co_return error;
  } catch (const Error& error) {  // the daemon stops
    co_return ClientError(ClientError::Client, error.message());
  }
  co_return std::nullopt;
}

Async<void> SignsOfLife::ask(std::shared_ptr<SignsOfLife> remote, std::size_t node) {
  const auto failure = co_await find_failure(remote->nodes[node].client);
  if (!failure) co_return remote->note(node);
  const std::lock_guard lock(remote->mutex_);
  // Renews the error of a silence that lasts, but never begins one: a sign may have ended it
  // meanwhile.
  if (remote->silence_) remote->silence_ = failure;
}

void SignsOfLife::note(std::size_t node) {
  times_[node].heard = Clock::now();
  known_->note_answer();
  const std::lock_guard lock(mutex_);
  silence_.reset();
}

void SignsOfLife::look_for(std::size_t node, const async::Loop& loop) {
  const auto now = Clock::now();
  auto asked = times_[node].asked.load();
  // Several threads may read the same `asked`; the exchange lets one of them through, so one
  // question goes out.
  if (now - asked < kBetweenQuestions || !times_[node].asked.compare_exchange_strong(asked, now)) return;
  async::spawn(loop, ask(shared_from_this(), node));
}

Clock::time_point SignsOfLife::last() const {
  return std::ranges::max_element(times_, {}, [](const Times& node) { return node.heard.load(); })->heard;
}

void SignsOfLife::begin_silence(const ClientError& why) {
  std::unique_lock lock(mutex_);
  // A silence that goes on has its loop already and just gets the newer error.
  const bool is_new = !silence_;
  silence_ = why;
  lock.unlock();
  if (is_new) async::spawn(wait_for_end(weak_from_this()));
}

std::optional<ClientError> SignsOfLife::silence() const {
  const std::lock_guard lock(mutex_);
  return silence_;
}

Async<void> SignsOfLife::wait_for_end(std::weak_ptr<SignsOfLife> remote) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const auto look = [&] {
    // Held during one look and not while sleeping, so the loop doesn't keep the object alive.
    const auto silent = remote.lock();
    if (!silent || !silent->silence()) return false;
    for (std::size_t node = 0; node < silent->nodes.size(); ++node) silent->look_for(node, loop);
    return true;
  };
  while (look()) co_await async::sleep(kBetweenQuestions);
}

}  // namespace client

#include "server/remotes/questions.hpp"

#include "client/client_error.hpp"

namespace server {

using Clock = std::chrono::steady_clock;

// How long a list waits for somebody who was silent when he was asked last.
static constexpr std::chrono::milliseconds kGlimpse(200);
static constexpr const char* kSilent = "the remote doesn't answer";

static Async<void> wait_until(const async::Latch& ended, Clock::time_point end) {
  if (!ended.is_set() && Clock::now() < end) co_await async::race(ended.wait(), async::sleep(end - Clock::now()));
}

// A refusal is an answer, unless a cluster says with it that one of its nodes doesn't answer. What can't be read is
// none.
static bool is_refusal(const std::exception_ptr& error) {
  const auto* failure = find_error<client::ClientError>(error);
  return failure && failure->api_status < 590 && failure->kind == client::ClientError::Api;
}

Async<void> Questions::wait(Question& question, async::Semaphore::Permit place) {
  const auto now = Clock::now();
  const auto left = question.deadline - now;
  // Late ones pass their place on more quickly: nobody knows how many more are silent.
  if (left > kGlimpse) co_await wait_until(question.ended, now + (left > kTurn ? kTurn : kGlimpse));
  place.reset();
  co_await wait_until(question.ended, question.deadline);
  if (!question.ended.is_set()) give_up(question);
}

Question Questions::open(std::string to, Clock::time_point end) {
  const auto now = Clock::now();
  const std::lock_guard lock(mutex_);
  const bool was_silent = silent_.contains(to);
  if (was_silent && !asked_.insert(to).second) throw Error(kSilent);
  return {std::move(to), now, was_silent ? now + kGlimpse : std::max(end, now + kTurn)};
}

void Questions::close(Question& question, const std::exception_ptr& error) {
  const auto time = Clock::now() - question.start;
  const bool has_answered = !error || is_refusal(error);
  const std::lock_guard lock(mutex_);
  asked_.erase(question.to);
  if (time > (has_answered ? kPatience : kTurn)) {
    if (!question.is_given_up) silent_.insert(question.to);  // else he may have answered another question since
  } else if (has_answered) {  // what fails at once may be the end of another question's long wait
    silent_.erase(question.to);
  }
  question.ended.set();
}

void Questions::give_up(Question& question) {
  const std::lock_guard lock(mutex_);
  if (question.ended.is_set()) return;
  question.is_given_up = true;
  silent_.insert(question.to);
  asked_.insert(question.to);
  throw Error(kSilent);
}

}  // namespace server

/*
 * Sorts what comes of questions to a remote into three kinds of knowledge, under one mutex: when
 * each host last answered, whether the whole remote is silent, and which nodes or questions are
 * waited for in vain. note() tries to declare a silence first and otherwise files the error under
 * a node or a question, where in_vain() finds it. note_answer() ends a silence and forgets what
 * was filed.
 */
#include "client/health.hpp"

#include <algorithm>

#include "logging/log.hpp"

namespace client {
namespace {

constexpr std::chrono::minutes kInterest(1);
constexpr std::size_t kMostNames = 100'000;  // remotes may invent them; what is forgotten is soon noted again

std::string first_steps(std::string_view path, int count) {
  std::size_t end = 0;
  while (count-- > 0 && end < path.size()) end = std::min(path.find('/', end + 1), path.size());
  return std::string(path.substr(0, end));
}

// The node that a question is about, if there is one, and what is asked there.
std::pair<std::string, std::string> parts_of(std::string_view question) {
  constexpr std::string_view kBase = "/api2/extjs/";
  if (question.starts_with(kBase)) question.remove_prefix(kBase.size());
  question = question.substr(0, question.find('?'));
  const std::string whole = first_steps(question, 4);  // everything about a guest is one
  // For "nodes/a/qemu/100/status/current" this gives "nodes/a" and "nodes/a/qemu/100"; outside of
  // nodes/ both are the same.
  return {question.starts_with("nodes/") ? first_steps(question, 2) : whole, whole};
}

}  // namespace

void Health::note_answer(const std::string& host) {
  const std::lock_guard lock(mutex_);
  answers_[host] = last_answer_ = Clock::now();
  // Without a silence in_vain_ stays: that the remote answers something says nothing about the
  // questions it leaves open.
  if (!silence_) return;
  silence_.reset();
  in_vain_.clear();
  back_ = last_answer_;
}

Clock::time_point Health::last_answer(const std::string& host) const {
  const std::lock_guard lock(mutex_);
  const auto answer = answers_.find(host);
  return answer == answers_.end() ? Clock::time_point() : answer->second;
}

Clock::time_point Health::last_answer() const {
  const std::lock_guard lock(mutex_);
  return last_answer_;
}

bool Health::note_failure(Clock::time_point start, const ClientError& failure) {
  // Who gave up waiting before can't tell a silent remote from a slow one.
  const Clock::duration least = failure.kind == ClientError::TimedOut ? kPatience / 2 : kTurn;
  const std::lock_guard lock(mutex_);
  // One answer since `start` disproves a silence. A broken connection counts after more than 1 s,
  // a timeout only after more than 5 s.
  if (last_answer_ > start || Clock::now() - start <= least) return false;
  // Only the beginning counts as interest; failures that follow change the reason but don't
  // prolong the silence.
  if (!silence_) wanted_ = Clock::now();
  silence_ = failure;
  return true;
}

std::optional<ClientError> Health::silence() {
  const std::lock_guard lock(mutex_);
  wanted_ = Clock::now();
  return silence_;
}

bool Health::is_silence_wanted(const std::optional<ClientError>& latest) {
  const std::lock_guard lock(mutex_);
  // A newer reason replaces the old one, but can't begin a silence.
  if (silence_ && latest) silence_ = latest;
  if (Clock::now() - wanted_ > kInterest) silence_.reset();
  return silence_.has_value();
}

void Health::note(std::string_view question, Clock::time_point start, const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  if (error && !failure) return;  // that was our own fault
  const auto time = Clock::now() - start;
  if (time > kPatience + kTurn) return;  // by now everybody has given it up, and may know better
  const auto [node, whole] = parts_of(question);
  // Must come before the lock below, since note_failure takes the same mutex.
  if (time > kTurn && failure && note_failure(start, *failure)) return;
  std::unique_lock lock(mutex_);
  // A refusal within 10 s is an answer, too, and clears both the node and the question.
  if (time <= kPatience && !is_silence(error)) {
    in_vain_.erase(node);
    in_vain_.erase(whole);
    return;
  }
  // A quick failure kept nobody waiting, so it neither adds nor clears anything.
  if (time <= kTurn) return;
  if (in_vain_.size() >= kMostNames) in_vain_.clear();
  // Status 595 speaks against the whole node, a timeout only against this question. An answer
  // after 10.1 s has no error and is filed as no_answer.
  const std::string& silent = is_away(error) ? node : whole;
  const auto why = error ? error : std::make_exception_ptr(ClientError::no_answer());
  const bool is_new = in_vain_.insert_or_assign(silent, why).second;
  lock.unlock();
  if (is_new) logging::error("remote '{}' doesn't answer what it is asked: {}", remote, silent);
}

std::exception_ptr Health::in_vain(std::string_view question) const {
  const auto [node, whole] = parts_of(question);
  const std::lock_guard lock(mutex_);
  if (silence_) return std::make_exception_ptr(*silence_);
  auto known = in_vain_.find(node);
  if (known == in_vain_.end()) known = in_vain_.find(whole);
  return known == in_vain_.end() ? nullptr : known->second;
}

Clock::time_point Health::oldest_to_join() const {
  const std::lock_guard lock(mutex_);
  // The later of the two counts: 3 s after a silence ended, only questions from these 3 s can be
  // joined.
  return std::max(back_, Clock::now() - kPatience);
}

bool node_failed(const ClientError& error) {
  return error.kind == ClientError::Client || error.kind == ClientError::TimedOut || error.kind == ClientError::Connect;
}

bool is_silence(const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  return failure && (node_failed(*failure) || is_away(error));
}

bool is_away(const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  return failure && failure->api_status >= ClientError::kNodeIsAway;
}

}  // namespace client

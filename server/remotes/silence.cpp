#include "server/remotes/silence.hpp"

#include <algorithm>

#include "client/client_error.hpp"
#include "daemon/worker_task.hpp"
#include "server/remotes/node_mapping.hpp"

namespace server {
namespace {

using client::ClientError;

// While somebody waits for a remote that is there, it answers more often.
constexpr std::chrono::seconds kPause(3);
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
  return {question.starts_with("nodes/") ? first_steps(question, 2) : whole, whole};
}

}  // namespace

std::exception_ptr Silences::find(std::string_view question) {
  const auto [node, whole] = parts_of(question);
  const std::lock_guard lock(mutex_);
  auto known = silent_.find(node);
  if (known == silent_.end()) known = silent_.find(whole);
  return known == silent_.end() ? nullptr : known->second.error;
}

void Silences::note(std::string_view question, Clock::time_point start, const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  if (error && !failure) return;  // that was our own fault
  const auto time = Clock::now() - start;
  const auto [node, whole] = parts_of(question);
  std::unique_lock lock(mutex_);
  if (!is_silence(error) && time <= kPatience) {
    silent_.erase(node);
    silent_.erase(whole);
    return;
  }
  if (time <= kTurn) return;
  if (silent_.size() >= kMostNames) silent_.clear();
  const bool is_node = is_away(error), is_remote = last_answer_ < std::max(start, Clock::now() - kPause);
  const std::string& silent = is_node ? node : whole;
  const InVain now{error ? error : std::make_exception_ptr(ClientError::no_answer()), is_remote};
  const bool is_new = silent_.insert_or_assign(silent, now).second;
  lock.unlock();
  if (is_new && !is_remote) logging::error("remote '{}' doesn't answer what it is asked: {}", remote_, silent);
}

void Silences::note_answer() {
  const std::lock_guard lock(mutex_);
  const auto before = std::exchange(last_answer_, Clock::now());
  if (last_answer_ - before > kPause) back_ = last_answer_;
  std::erase_if(silent_, [](const auto& question) { return question.second.is_remote; });
}

Clock::time_point Silences::oldest_to_join() {
  const std::lock_guard lock(mutex_);
  return std::max(back_, Clock::now() - kPatience);
}

std::set<std::string> Silences::unreachable() {
  std::set<std::string> hosts;
  const auto cache = remote_mapping_cache();
  if (const auto mapping = cache->remotes.find(remote_); mapping != cache->remotes.end())
    for (const auto& [host, info] : mapping->second.hosts)
      if (!info.reachable) hosts.insert(host);
  return hosts;
}

void Silences::set_reachable(const std::string& host, const std::optional<std::string>& failure) {
  server::set_reachable(remote_, host, failure);
}

bool is_silence(const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  return failure && (client::node_failed(*failure) || is_away(error));
}

bool is_away(const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  return failure && failure->api_status >= ClientError::kNodeIsAway;
}

logging::Level Failures::begin(const std::string& name, const std::exception_ptr& error) {
  const std::lock_guard lock(mutex_);
  if (names_.size() >= kMostNames) names_.clear();
  const bool is_new = !is_silence(error) && names_.insert(name).second;
  return is_new || daemons::in_worker_task() ? logging::Level::kError : logging::Level::kDebug;
}

void Failures::end(const std::string& name) {
  const std::lock_guard lock(mutex_);
  names_.erase(name);
}

}  // namespace server

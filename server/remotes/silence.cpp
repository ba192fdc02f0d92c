#include "server/remotes/silence.hpp"

#include <algorithm>

#include "client/client_error.hpp"
#include "daemon/worker_task.hpp"
#include "server/remotes/node_mapping.hpp"

namespace server {
namespace {

using client::ClientError;

constexpr std::size_t kMostNames = 100'000;  // remotes may invent them; what is forgotten is soon noted again

std::string first_steps(std::string_view path, int count) {
  std::size_t end = 0;
  while (count-- > 0 && end < path.size()) end = std::min(path.find('/', end + 1), path.size());
  return std::string(path.substr(0, end));
}

// Whose answers a question needs: the remote itself, the node if there is one, and what is asked there.
std::vector<std::string> parts_of(std::string_view question) {
  constexpr std::string_view kBase = "/api2/extjs/";
  if (question.starts_with(kBase)) question.remove_prefix(kBase.size());
  question = question.substr(0, question.find('?'));
  std::vector<std::string> parts{""};
  if (question.starts_with("nodes/")) parts.push_back(first_steps(question, 2));
  if (!question.empty()) parts.push_back(first_steps(question, 4));  // everything about a guest is one
  return parts;
}

}  // namespace

std::optional<Silence> Silences::find(std::string_view question) {
  const auto now = Clock::now();
  const std::lock_guard lock(mutex_);
  for (const std::string& part : parts_of(question)) {
    const auto known = silent_.find(part);
    if (known == silent_.end()) continue;
    const bool is_yours = now - known->second.asked > kPatience;
    if (is_yours) known->second.asked = now;
    return Silence{known->second.error, known->second.end, is_yours};
  }
  return std::nullopt;
}

void Silences::note(std::string_view question, Clock::time_point start, const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  if (error && !failure) return;  // that was our own fault
  const auto parts = parts_of(question);
  const auto time = Clock::now() - start;
  std::size_t heard = parts.size();
  if (is_silence(error))
    heard = failure->kind == ClientError::Api ? 1 : 0;  // a cluster that has asked a node in vain
  else if (time > kPatience)
    --heard;  // somebody is there, but what was asked takes too long

  std::unique_lock lock(mutex_);
  std::for_each_n(parts.begin(), heard, [this](const std::string& part) { end(part); });
  if (heard == parts.size()) return;
  auto silent = std::ranges::find_if(parts, [this](const std::string& part) { return silent_.contains(part); });
  const bool is_new = silent == parts.end();
  if (is_new) {
    if (time <= kTurn || time > kPatience + kTurn || start < back_) return;  // that keeps nobody waiting, or is old
    const bool is_remote = heard == 0 && last_answer_ < start;               // which has said nothing at all meanwhile
    silent = is_remote || heard > 0 ? parts.begin() + heard : parts.end() - 1;
    if (silent_.size() >= kMostNames) silent_.clear();
  }
  silent_[*silent].error = error ? error : no_answer();
  silent_[*silent].asked = {};
  lock.unlock();
  if (is_new && !silent->empty()) logging::error("remote '{}' doesn't answer what it is asked: {}", remote_, *silent);
}

void Silences::note_answer() {
  const std::lock_guard lock(mutex_);
  end("");
}

Clock::time_point Silences::oldest_question() {
  const std::lock_guard lock(mutex_);
  return std::max(back_, Clock::now() - kPatience);
}

void Silences::end(const std::string& part) {
  last_answer_ = Clock::now();
  const auto ended = silent_.extract(part);
  if (!ended) return;
  ended.mapped().end.set();
  if (part.empty()) back_ = last_answer_;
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

std::exception_ptr no_answer() {
  return std::make_exception_ptr(ClientError(ClientError::TimedOut, "the remote doesn't answer"));
}

bool is_silence(const std::exception_ptr& error) {
  using enum ClientError::Kind;
  const auto* failure = find_error<ClientError>(error);
  if (!failure) return false;
  const auto kind = failure->kind;
  return kind == Connect || kind == Client || kind == TimedOut || failure->api_status >= ClientError::kNodeIsAway;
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

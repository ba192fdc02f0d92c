#include "server/remotes/silence.hpp"

#include <algorithm>
#include <map>

#include "client/client_error.hpp"
#include "daemon/worker_task.hpp"

namespace server {
namespace {

using client::ClientError;

constexpr std::size_t kMostNames = 100'000;  // remotes may invent them; what is forgotten is soon noted again

struct Silence {
  async::Latch end;
  Clock::time_point asked = {};
};
std::mutex mutex;
std::map<std::string, Silence> silent;

bool is_noted(const std::string& part) { return silent.contains(part); }

void begin_silence(const std::string& part) {
  if (silent.size() >= kMostNames) silent.clear();
  silent.try_emplace(part);
}

void end_silence(const std::string& part) {
  if (const auto ended = silent.extract(part)) ended.mapped().end.set();
}

std::string first_steps(std::string_view path, int count) {
  std::size_t end = 0;
  while (count-- > 0 && end < path.size()) end = std::min(path.find('/', end + 1), path.size());
  return std::string(path.substr(0, end));
}

}  // namespace

Parts parts_of(const std::string& remote, std::string_view path) {
  constexpr std::string_view kBase = "/api2/extjs/";
  if (path.starts_with(kBase)) path.remove_prefix(kBase.size());
  path = path.substr(0, path.find('?'));
  Parts parts{remote};
  if (path.starts_with("nodes/")) parts.push_back(remote + "/" + first_steps(path, 2));
  parts.push_back(remote + "/" + first_steps(path, 4));  // everything about a guest is one
  return parts;
}

void note_outcome(const Parts& parts, Clock::time_point start, const std::exception_ptr& error) {
  const auto* failure = find_error<ClientError>(error);
  if (error && !failure) return;  // that was our own fault
  const auto time = Clock::now() - start;
  std::size_t heard = parts.size();
  if (is_silence(error))
    heard = failure->kind == ClientError::Api ? 1 : 0;  // a cluster that has asked a node in vain
  else if (time > kPatience)
    --heard;  // somebody is there, but what was asked takes too long
  const std::lock_guard lock(mutex);
  std::for_each_n(parts.begin(), heard, end_silence);
  if (time <= kTurn || heard == parts.size()) return;
  const bool is_known = heard > 0 || failure->kind == ClientError::Connect;
  begin_silence(is_known ? parts[heard] : parts.back());
}

void note_silence(const Parts& parts) {
  const std::lock_guard lock(mutex);
  if (std::ranges::none_of(parts, is_noted)) begin_silence(parts.back());
}

std::optional<async::Latch> find_silence(const Parts& parts) {
  const std::lock_guard lock(mutex);
  const auto found = std::ranges::find_if(parts, is_noted);
  return found == parts.end() ? std::nullopt : std::optional(silent.at(*found).end);
}

bool is_to_be_asked(const std::string& remote) {
  const auto now = Clock::now();
  const std::lock_guard lock(mutex);
  const auto found = silent.find(remote);
  if (found == silent.end() || now - found->second.asked < kTurn) return false;
  found->second.asked = now;
  return true;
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

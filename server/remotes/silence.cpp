/*
 * Keeps track of hosts that can't be reached, through the shared mapping cache, and of failures
 * already logged, in a set of names behind a mutex. Failures::begin notes a name and picks the log
 * level; end forgets it, so that the next failure counts as new.
 */
#include "server/remotes/silence.hpp"

#include "daemon/worker_task.hpp"
#include "server/remotes/node_mapping.hpp"

namespace server {

std::set<std::string> SharedHealth::unreachable() {
  std::set<std::string> hosts;
  const auto cache = remote_mapping_cache();
  if (const auto mapping = cache->remotes.find(remote); mapping != cache->remotes.end())
    for (const auto& [host, info] : mapping->second.hosts)
      if (!info.reachable || mapping->second.ill.contains(host)) hosts.insert(host);
  return hosts;
}

void SharedHealth::set_reachable(const std::string& host, const std::optional<std::string>& failure) {
  server::set_reachable(remote, host, failure);
}

logging::Level Failures::begin(const std::string& name, const std::exception_ptr& error) {
  constexpr std::size_t kMostNames = 100'000;  // remotes may invent them; what is forgotten is soon noted again
  const std::lock_guard lock(mutex_);
  if (names_.size() >= kMostNames) names_.clear();
  // Silence is tested first and so isn't noted: if "a" is silent and then fails otherwise, that
  // failure is still new and logged as an error.
  const bool is_new = !is_silence(error) && names_.insert(name).second;
  return is_new || daemons::in_worker_task() ? logging::Level::kError : logging::Level::kDebug;
}

void Failures::end(const std::string& name) {
  const std::lock_guard lock(mutex_);
  names_.erase(name);
}

}  // namespace server

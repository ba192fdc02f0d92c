// How the console hears of silent remotes, and what it says about them: see client/health.hpp.
#pragma once
#include <mutex>
#include <set>

#include "async/async.hpp"
#include "client/health.hpp"
#include "logging/log.hpp"

namespace server {

using client::Clock, client::kGlimpse, client::kPatience, client::kTurn;
using client::is_away, client::is_silence;

// Which nodes can't be reached, all processes know: see node_mapping.hpp.
class SharedHealth final : public client::Health {
 public:
  using Health::Health;

  std::set<std::string> unreachable() override;
  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override;
};

// The same work, and a note of what comes of it.
template <class T>
Async<T> noted(std::shared_ptr<client::Health> health, std::string question, Async<T> work) {
  const auto start = Clock::now();
  try {
    T answer = co_await std::move(work);
    health->note(question, start, nullptr);
    co_return answer;
  } catch (const std::exception&) {
    health->note(question, start, std::current_exception());
    throw;
  }
}

// Of what fails again and again, the log tells only the first time, and then when it has worked in between. Whoever has
// asked for it himself, in a worker task, is told each time.
class Failures {
 public:
  logging::Level begin(const std::string& name, const std::exception_ptr& error);  // the level to log it with
  void end(const std::string& name);

 private:
  std::mutex mutex_;
  std::set<std::string> names_;
};

}  // namespace server

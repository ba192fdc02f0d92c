// What one remote is asked in vain, though it may answer other questions: whoever has waited for an answer for long
// tells it here, and others wait only a moment until somebody gets one.
#pragma once
#include <map>
#include <mutex>
#include <set>

#include "async/async.hpp"
#include "client/multi_client.hpp"
#include "logging/log.hpp"

namespace server {

using client::Clock;

// How long a list waits for an answer; for one that was waited for in vain; and what keeps nobody waiting.
inline constexpr std::chrono::milliseconds kPatience(10'000), kGlimpse(200), kTurn(1'000);

class Silences final : public client::Reachability {
 public:
  explicit Silences(std::string remote) : remote_(std::move(remote)) {}

  // The last error of a question that was asked in vain: a path on the remote, or any other name.
  std::exception_ptr find(std::string_view question);

  // What came of a question, or of waiting for its answer, that began then.
  void note(std::string_view question, Clock::time_point start, const std::exception_ptr& error);
  void note_answer() override;  // to any question

  // Nobody joins an older question, or one from before the remote was back.
  Clock::time_point oldest_to_join();

  // Which of its nodes can't be reached, all processes know: see node_mapping.hpp.
  std::set<std::string> unreachable() override;
  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override;

 private:
  struct InVain {
    std::exception_ptr error;
    bool is_remote;  // which had gone silent altogether
  };

  const std::string remote_;
  std::mutex mutex_;
  std::map<std::string, InVain> silent_;
  Clock::time_point last_answer_, back_;
};

// The same work, and a note of what comes of it.
template <class T>
Async<T> noted(std::shared_ptr<Silences> silences, std::string question, Async<T> work) {
  const auto start = Clock::now();
  try {
    T answer = co_await std::move(work);
    silences->note(question, start, nullptr);
    co_return answer;
  } catch (const std::exception&) {
    silences->note(question, start, std::current_exception());
    throw;
  }
}

// Whether the error says that somebody doesn't answer: the remote, or a node of it. The log has it already: from here,
// or from the node mapping and the metric collection, which know why.
bool is_silence(const std::exception_ptr& error);
bool is_away(const std::exception_ptr& error);  // the same, and who says so is the cluster of a node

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

// Who of one remote is silent: the remote itself, a node of which its cluster says so, or a question that takes too
// long. Who has waited in vain for more than a second begins a silence, an answer ends it.
#pragma once
#include <map>
#include <mutex>
#include <set>

#include "async/async.hpp"
#include "client/multi_client.hpp"
#include "logging/log.hpp"

namespace server {

using Clock = std::chrono::steady_clock;

// How long a list waits for an answer; for that of somebody who is silent; and what keeps nobody waiting.
inline constexpr std::chrono::milliseconds kPatience(10'000), kGlimpse(200), kTurn(1'000);

struct Silence {
  std::exception_ptr error;  // the last one
  async::Latch end;
  bool is_yours;  // to find out whether it goes on: whoever asks has nobody before him
};

class Silences final : public client::Reachability {
 public:
  explicit Silences(std::string remote) : remote_(std::move(remote)) {}

  // What whoever asks this must expect: a path on the remote, or "" for the remote itself. One at a time asks it.
  std::optional<Silence> find(std::string_view question);

  // What came of a question, or of waiting for its answer, that began then.
  void note(std::string_view question, Clock::time_point start, const std::exception_ptr& error);
  void note_answer() override;  // to any question

  // What was asked before is too old, or was lost while the remote was silent: nobody joins it.
  Clock::time_point oldest_question();

  // Of its nodes, all processes know it: see node_mapping.hpp.
  std::set<std::string> unreachable() override;
  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override;

 private:
  struct Known {
    std::exception_ptr error;
    async::Latch end;
    Clock::time_point asked;  // by somebody who finds out whether it goes on
  };
  void end(const std::string& part);

  const std::string remote_;
  std::mutex mutex_;
  std::map<std::string, Known> silent_;
  Clock::time_point last_answer_, back_;  // since when the remote is heard again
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

// What whoever has waited in vain is told.
std::exception_ptr no_answer();

// Whether the error says that somebody doesn't answer: the remote, or a node of it. The log has it already: from here,
// or from the node mapping and the metric collection, which know why.
bool is_silence(const std::exception_ptr& error);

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

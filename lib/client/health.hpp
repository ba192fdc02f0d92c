// What is known of one remote: which of its nodes answer, and what it is asked in vain. This learns from what comes of
// each question and tells who is worth waiting for; it asks nothing itself.
//
// A remote is silent once somebody has waited for it and nothing was heard. What only reads there then fails at once,
// with the last reason, until a node answers anything. Where a remote answers others but not this question, whoever has
// waited for that tells it here, and everybody else waits only a moment until somebody gets an answer.
#pragma once
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "client/client_error.hpp"

namespace client {

using Clock = std::chrono::steady_clock;

// How long an answer is waited for; one that was waited for in vain; and what keeps nobody waiting.
inline constexpr std::chrono::milliseconds kPatience(10'000), kGlimpse(200), kTurn(1'000);

class Health {
 public:
  explicit Health(std::string remote) : remote(std::move(remote)) {}
  virtual ~Health() = default;

  // Hosts that could not be reached when they were last tried, by anybody; `failure` says why one can't, where that is
  // so. Both may block.
  virtual std::set<std::string> unreachable() = 0;
  virtual void set_reachable(const std::string& host, const std::optional<std::string>& failure) = 0;

  void note_answer(const std::string& host);  // to any question, if only a refusal
  Clock::time_point last_answer(const std::string& host) const;
  Clock::time_point last_answer() const;  // of any of them

  // Somebody has waited since then, and this came of it. Returns whether the remote is silent, since nothing was heard.
  bool note_failure(Clock::time_point start, const ClientError& failure);
  std::optional<ClientError> silence();  // why nobody needs to ask
  // While it lasts, all nodes are asked for a sign of life. Once nobody has wanted to know for a minute, it is
  // forgotten.
  bool is_silence_wanted(const std::optional<ClientError>& latest = {});

  // What came of a question, or of waiting for its answer, that began then: a path on the remote, or any other name.
  void note(std::string_view question, Clock::time_point start, const std::exception_ptr& error);
  std::exception_ptr in_vain(std::string_view question) const;  // the last error

  // Nobody joins an older question, or one from before the remote was back.
  Clock::time_point oldest_to_join() const;

  const std::string remote;
  std::atomic<Clock::time_point> last_change;  // that was made through this console
  std::atomic<Clock::time_point> last_move;    // of a guest to another node whose end somebody was told

 private:
  mutable std::mutex mutex_;
  std::map<std::string, Clock::time_point> answers_;  // the last one of each host
  Clock::time_point last_answer_, back_, wanted_;
  std::optional<ClientError> silence_;
  std::map<std::string, std::exception_ptr, std::less<>> in_vain_;
};

// Whether this error says that the node isn't there. One that refuses a call is.
bool node_failed(const ClientError& error);

// Whether the error says that somebody doesn't answer: the remote, or a node of it. The log has it already: from here,
// or from the node mapping and the metric collection, which know why.
bool is_silence(const std::exception_ptr& error);
bool is_away(const std::exception_ptr& error);  // the same, and who says so is the cluster of a node

}  // namespace client

// Who is silent: a remote that gives no sign of life, a node of which its cluster says so, and a question that takes
// too long. The clients of the remotes tell here what became of each call, whoever made it.
#pragma once
#include <mutex>
#include <set>

#include "async/async.hpp"
#include "logging/log.hpp"

namespace server {

using Clock = std::chrono::steady_clock;

// How long others wait for an answer; for that of somebody who is silent; and what keeps nobody waiting.
inline constexpr std::chrono::milliseconds kPatience(10'000), kGlimpse(200), kTurn(1'000);

// Whose answers a call needs: the remote, the node if there is one, and what is asked there.
using Parts = std::vector<std::string>;
Parts parts_of(const std::string& remote, std::string_view path);

// What became of a call that began then.
void note_outcome(const Parts& parts, Clock::time_point start, const std::exception_ptr& error);
void note_silence(const Parts& parts);  // of the last one, unless another is silent already

// Where one of the parts is silent, what is set when it is heard again.
std::optional<async::Latch> find_silence(const Parts& parts);
bool is_to_be_asked(const std::string& remote);  // for a sign of life: once a second while it is silent

// Whether the error says that somebody doesn't answer: the remote, or a node of it. The log has it from the node
// mapping and the metric collection, which know why.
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

// A command on a terminal of its own.
#pragma once
#include <sys/types.h>
#include <vector>

#include "http/message.hpp"
#include "sys/fd.hpp"

namespace terminal {

// Reading gives what the command puts out, as it is, up to the command's end. What is written are messages: a byte for
// the kind, two for the length of the data (network order), and the data. They may arrive in any pieces.
//   0  keys
//   1  the size of the window: columns and rows, two bytes each (network order)
// Whoever drops the terminal hangs up, and waits until that has ended the command and the shell that it has started.
// One that takes no notice is killed after 2 s. What runs in it isn't: it may be in the middle of an upgrade.
class Terminal final : public http::Stream {
 public:
  explicit Terminal(const std::vector<std::string>& command);  // found in PATH
  ~Terminal() override;

  Async<std::string> read() override;
  Async<void> write(std::string data) override;
  Async<void> finish() override { co_return; }

 private:
  Async<void> type(std::string keys);
  void resize(std::string_view size);

  sys::Fd output_, input_;  // the same end of the terminal: only one coroutine may wait for a descriptor
  sys::Fd ended_;           // readable once the command has ended
  pid_t process_ = 0;
  std::string messages_;  // the beginning of one that hasn't arrived as a whole
};

}  // namespace terminal

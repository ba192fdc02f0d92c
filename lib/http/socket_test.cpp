/*
 * Checks that a limit set with read_until() ends the reading even though a byte arrives every 100
 * ms, so that no single wait is long.
 */
#include "http/socket.hpp"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace http {
namespace {

using namespace std::chrono_literals;

// Ends when the reader has closed its side and send() fails.
Async<void> dribble(int descriptor) {
  while (::send(descriptor, "x", 1, MSG_NOSIGNAL) == 1) co_await async::sleep(100ms);
  ::close(descriptor);
}

Async<void> read_for_a_second() {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) throw Error("no socket pair");
  async::spawn(loop, dribble(ends[0]));
  Socket socket({loop, boost::asio::generic::stream_protocol(AF_UNIX, 0), ends[1]});
  socket.read_until(Clock::now() + 1s);
  while (co_await socket.fill()) continue;
}

TEST(Socket, TimeLimitHoldsWhateverArrives) {
  const auto begin = Clock::now();
  EXPECT_THROW(async::run(read_for_a_second()), async::TimedOut);
  EXPECT_GE(Clock::now() - begin, 1s);
  // Limits are checked once a second, so one of 1 s may take nearly 2 s to act.
  EXPECT_LT(Clock::now() - begin, 3s);
}

}  // namespace
}  // namespace http

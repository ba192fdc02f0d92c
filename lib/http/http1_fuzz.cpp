/*
 * Fuzz target that feeds one input to the request parser through a real socket pair and runs the
 * event loop until the reading coroutine has ended.
 */
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <sys/socket.h>

#include "http/http1.hpp"

static Async<void> read_requests(std::shared_ptr<http::Socket> socket) {
  while (true) {
    http::IncomingRequest request;
    if (!co_await request.read_head(*socket)) co_return;
    while (!(co_await request.next_piece(*socket)).empty());
  }
}

// Reads requests off a connection until its end, whatever arrives.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  static boost::asio::io_context loop(1);
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends) != 0) __builtin_trap();
  // Doesn't block: what exceeds the socket's buffer is left out, as nobody reads yet.
  [[maybe_unused]] const auto sent = ::send(ends[1], data, size, MSG_NOSIGNAL);
  ::close(ends[1]);

  bool ended = false;
  http::Socket::Handle handle(loop, boost::asio::generic::stream_protocol(AF_UNIX, 0), ends[0]);
  // Errors are an expected end for malformed input and are dropped; only a crash or a hang counts.
  boost::asio::co_spawn(loop, read_requests(std::make_shared<http::Socket>(std::move(handle))),
                        [&](std::exception_ptr) { ended = true; });
  loop.restart();  // it stops whenever nothing is left to do
  while (!ended) loop.run_one();
  return 0;
}

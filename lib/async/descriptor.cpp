/*
 * Lets coroutines wait until a descriptor is ready, and builds on that to turn signals into
 * ordinary coroutine work. A signal's handler only adds one to an eventfd. A coroutine waits for
 * that descriptor to become readable, reads the count and calls the reaction, outside the handler.
 */
#include <array>
#include <atomic>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <cerrno>
#include <csignal>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>

#include "async/async.hpp"

namespace asio = boost::asio;

namespace async {
namespace {

Async<void> wait_for(int descriptor, asio::posix::descriptor_base::wait_type event) {
  // Asio closes a descriptor together with its object. Releasing it first, also when the wait
  // throws, leaves it open for the caller.
  struct Borrowed : asio::posix::stream_descriptor {
    Borrowed(const Loop& loop, int number) : asio::posix::stream_descriptor(loop, number) {}
    ~Borrowed() { release(); }
  } borrowed(co_await asio::this_coro::executor, descriptor);
  co_await borrowed.async_wait(event, asio::use_awaitable);
}

// The counter that a signal's handler adds to; 0 until the signal is first asked for.
std::array<std::atomic<int>, 65> arrivals;
static_assert(std::atomic<int>::is_always_lock_free);

void count_signal(int number) {
  // The handler may interrupt code that is about to look at errno, which write() can overwrite.
  int error = errno;
  std::uint64_t one = 1;
  [[maybe_unused]] auto written = write(arrivals[number], &one, sizeof one);
  errno = error;
}

Async<void> react_to(int counter, std::function<void()> react) {
  while (true) {
    co_await readable(counter);
    std::uint64_t count;
    // Reading sets the counter back to 0, so three signals before the read cause one reaction.
    if (read(counter, &count, sizeof count) > 0) react();
  }
}

}  // namespace

Async<void> readable(int descriptor) { return wait_for(descriptor, asio::posix::descriptor_base::wait_read); }
Async<void> writable(int descriptor) { return wait_for(descriptor, asio::posix::descriptor_base::wait_write); }

Async<void> each_signal(int number, std::function<void()> react) {
  auto& counter = arrivals.at(number);
  if (!counter) {
    int created = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (created < 0) throw std::system_error(errno, std::system_category(), "eventfd");
    // Stored before the handler is installed, which would otherwise write to descriptor 0.
    counter = created;
    struct sigaction action = {};
    action.sa_handler = count_signal;
    action.sa_flags = SA_RESTART;
    if (sigaction(number, &action, nullptr) < 0) throw std::system_error(errno, std::system_category(), "sigaction");
  }
  return react_to(counter, std::move(react));
}

}  // namespace async

// Time for tests that wait for hours: it stands still while the program works and jumps to the next moment that
// somebody waits for. One source file of a test program includes this; the others keep the real time.
#pragma once
#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <dlfcn.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <thread>
#include <time.h>
#include <unistd.h>

#include "async/async.hpp"

namespace async::testing {

inline std::atomic<std::int64_t> jumped_to = 0;  // nanoseconds; 0 in real time
inline std::atomic<int> working = 0;             // threads that do blocking work

// Runs a program in such a time, on one event loop.
template <class T>
T run_jumping(Async<T> main) {
  jumped_to = std::chrono::nanoseconds(std::chrono::hours(24)).count();
  working = 0;
  struct RealTime {
    ~RealTime() { jumped_to = 0; }
  } const afterwards;
  return async::run(std::move(main));
}

}  // namespace async::testing

// These stand in for what the standard library and Asio call.

extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  if (async::testing::jumped_to == 0) return static_cast<int>(::syscall(SYS_clock_gettime, clock, time));
  const std::int64_t now = async::testing::jumped_to += 100;  // so that one thing comes after the other
  *time = {.tv_sec = now / 1'000'000'000, .tv_nsec = now % 1'000'000'000};
  return 0;
}

// Without it, Asio says how long it waits.
extern "C" int timerfd_create(int clock, int flags) noexcept {
  if (async::testing::jumped_to == 0) return static_cast<int>(::syscall(SYS_timerfd_create, clock, flags));
  errno = ENOSYS;
  return -1;
}

extern "C" int epoll_wait(int epoll, epoll_event* events, int most, int milliseconds) {
  using namespace async::testing;
  if (jumped_to == 0) return ::epoll_pwait(epoll, events, most, milliseconds, nullptr);
  while (true) {
    const bool was_working = working > 0;
    if (const int found = ::epoll_pwait(epoll, events, most, was_working ? 1 : 0, nullptr); found != 0) return found;
    if (was_working) continue;
    jumped_to += std::int64_t{1'000'000} * (milliseconds < 0 ? 60'000 : milliseconds);
    return 0;
  }
}

unsigned std::thread::hardware_concurrency() noexcept {
  return async::testing::jumped_to == 0 ? static_cast<unsigned>(::sysconf(_SC_NPROCESSORS_ONLN)) : 1;
}

// A thread of a pool works from when it was started or woken until it waits for its next job.

// The sanitizers must see these, too.
extern "C" [[gnu::weak]] int __interceptor_pthread_create(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*);
extern "C" [[gnu::weak]] int __interceptor_pthread_cond_clockwait(pthread_cond_t*, pthread_mutex_t*, clockid_t,
                                                                  const timespec*);
template <class F>
F* real_function(F* intercepted, const char* name) {
  return intercepted ? intercepted : reinterpret_cast<F*>(::dlsym(RTLD_NEXT, name));
}

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
  static const auto real = real_function(__interceptor_pthread_create, "pthread_create");
  ++async::testing::working;
  return real(thread, attributes, run, argument);
}
extern "C" int pthread_cond_clockwait(pthread_cond_t* changed, pthread_mutex_t* mutex, clockid_t clock,
                                      const timespec* end) {
  static const auto real = real_function(__interceptor_pthread_cond_clockwait, "pthread_cond_clockwait");
  --async::testing::working;
  return async::testing::jumped_to == 0 ? real(changed, mutex, clock, end) : ::pthread_cond_wait(changed, mutex);
}
void std::condition_variable::notify_one() noexcept {
  ++async::testing::working;
  ::pthread_cond_signal(native_handle());
}

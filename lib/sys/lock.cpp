#include "sys/lock.hpp"

#include <signal.h>
#include <sys/file.h>
#include <time.h>

#include "sys/blocking.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A signal of its own that does nothing but end a blocked system call.
int wake_signal() {
  static const int number = [] {
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    sigaction(SIGRTMIN + 2, &action, nullptr);
    return SIGRTMIN + 2;
  }();
  return number;
}

// Sends that signal to this thread when the time is up, and goes on sending it: the first one may come just before the
// wait begins.
class Alarm {
 public:
  explicit Alarm(std::chrono::nanoseconds after) {
    sigemptyset(&signals_);
    sigaddset(&signals_, wake_signal());
    pthread_sigmask(SIG_UNBLOCK, &signals_, &old_mask_);
    sigevent event = {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = wake_signal();
    event._sigev_un._tid = gettid();
    if (timer_create(CLOCK_MONOTONIC, &event, &timer_) != 0) {
      int error = errno;
      restore_mask();
      throw SystemError(error);
    }
    auto time = [](std::chrono::nanoseconds t) { return timespec{t / 1s, (t % 1s).count()}; };
    itimerspec when{.it_interval = time(10ms), .it_value = time(after)};
    timer_settime(timer_, 0, &when, nullptr);
  }
  Alarm(const Alarm&) = delete;
  ~Alarm() {
    timer_delete(timer_);
    restore_mask();
  }

 private:
  void restore_mask() { pthread_sigmask(SIG_SETMASK, &old_mask_, nullptr); }

  timer_t timer_;
  sigset_t signals_, old_mask_;
};

}  // namespace

void lock_file_with_timeout(int fd, LockKind kind, std::optional<std::chrono::milliseconds> limit) {
  int operation = kind == LockKind::kExclusive ? LOCK_EX : LOCK_SH;
  if (flock(fd, operation | LOCK_NB) == 0) return;
  if (errno != EWOULDBLOCK || limit == 0ms) throw SystemError();
  std::optional<Alarm> alarm;
  auto end = Clock::now() + limit.value_or(0ms);
  if (limit) alarm.emplace(*limit);
  while (flock(fd, operation) != 0)
    if (errno != EINTR || (limit && Clock::now() >= end)) throw SystemError();
}

FileLockGuard open_file_locked(const std::filesystem::path& path, std::chrono::milliseconds limit, LockKind kind,
                               const CreateOptions& options) {
  about_to_block("locking", path.native());
  Fd file = open_or_create_file(path, options);
  try {
    lock_file_with_timeout(file.get(), kind, limit);
  } catch (const Error& error) {
    throw Error("Unable to acquire lock {} - {}", text::quoted(path.native()), error.message());
  }
  return file;
}

}  // namespace sys

#include "sys/lock.hpp"

#include <fcntl.h>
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

// flock lets readers in while a writer waits, and enough of them would keep him out for ever. So everybody comes
// through this gate, one after the other, and whoever waits for the lock keeps it closed.
bool move_gate(int fd, short type, int command) {
  struct flock gate = {.l_type = type, .l_len = 1};
  return fcntl(fd, command, &gate) == 0;
}

}  // namespace

void lock_file_with_timeout(int fd, LockKind kind, std::optional<std::chrono::milliseconds> limit) {
  const auto end = limit ? Clock::now() + *limit : Clock::time_point::max();
  std::optional<Alarm> alarm;
  const auto wait_for = [&](auto&& lock) {
    for (bool is_locked = lock(false); !is_locked; is_locked = lock(true)) {
      if (Clock::now() >= end || (errno != EAGAIN && errno != EINTR)) throw SystemError();
      if (!alarm && limit) alarm.emplace(*limit);
    }
  };
  wait_for([&](bool may_wait) { return move_gate(fd, F_WRLCK, may_wait ? F_OFD_SETLKW : F_OFD_SETLK); });
  const int operation = kind == LockKind::kExclusive ? LOCK_EX : LOCK_SH;
  wait_for([&](bool may_wait) { return flock(fd, operation | (may_wait ? 0 : LOCK_NB)) == 0; });
  move_gate(fd, F_UNLCK, F_OFD_SETLK);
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

#include <cerrno>
#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <system_error>
#include <thread>
#include <unistd.h>

#include "logging/outputs.hpp"
#include "text/system_error.hpp"

namespace logging {
namespace {

constexpr std::size_t kMostWaiting = 4 << 20;  // bytes

int priority(Level level) {
  switch (level) {
    case Level::kError:
      return 3;
    case Level::kWarn:
      return 4;
    case Level::kInfo:
      return 6;
    default:
      return 7;
  }
}

// Speaks the journal's own protocol: one datagram an entry, made of fields. While the journal takes none, entries wait
// for it here, and whoever writes them goes on.
class Journal : public Sink {
 public:
  explicit Journal(const char* path) {
    address_.sun_family = AF_UNIX;
    std::strncpy(address_.sun_path, path, sizeof(address_.sun_path) - 1);
    socket_ = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket_ < 0 || connect(socket_, reinterpret_cast<sockaddr*>(&address_), sizeof(address_)) != 0) {
      int error = errno;
      if (socket_ >= 0) close(socket_);
      throw SystemError(error);
    }
  }
  ~Journal() override {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return waiting_.empty(); });
    close(socket_);
  }

  void write(Level level, const std::string& target, const std::string& message) override {
    std::string entry = entry_of(level, target, message);
    std::lock_guard lock(mutex_);
    if (waiting_.empty() && deliver(entry, MSG_DONTWAIT)) return;
    if (size_ + entry.size() > kMostWaiting) {
      ++lost_;
      return;
    }
    keep(std::move(entry));
    if (waiting_.size() > 1) return;
    try {
      std::thread([this] { deliver_waiting(); }).detach();
    } catch (const std::system_error&) {  // no thread can be started now
      forget_first();
      ++lost_;
    }
  }

  void finish(std::chrono::milliseconds patience) override {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, patience, [this] { return waiting_.empty(); });
  }

 private:
  static std::string entry_of(Level level, const std::string& target, const std::string& message) {
    // The length before the message lets it have line breaks.
    std::uint64_t length = message.size();
    std::string entry = fmt::format("PRIORITY={}\nSYSLOG_IDENTIFIER={}\nTARGET={}\nMESSAGE\n", priority(level),
                                    program_invocation_short_name, target);
    entry.append(reinterpret_cast<const char*>(&length), sizeof(length));
    return entry += message + '\n';
  }

  void keep(std::string entry) {
    size_ += entry.size();
    waiting_.push_back(std::move(entry));
  }
  void forget_first() {
    size_ -= waiting_.front().size();
    waiting_.pop_front();
  }

  // The first entry stays in its place until it is delivered, so that no later one overtakes it.
  void deliver_waiting() {
    std::unique_lock lock(mutex_);
    while (!waiting_.empty()) {
      const std::string& entry = waiting_.front();
      lock.unlock();
      deliver(entry, 0);
      lock.lock();
      forget_first();
      if (waiting_.empty() && lost_ > 0)
        keep(entry_of(Level::kError, module_of(__FILE__),
                      fmt::format("{} lines were lost while the journal took none", std::exchange(lost_, 0))));
    }
    changed_.notify_all();
  }

  // False if it would have to wait.
  bool deliver(std::string_view entry, int flags) {
    if (send(entry, -1, flags)) return true;
    if (errno == EMSGSIZE || errno == ENOBUFS) return send_as_file(entry, flags);
    return errno != EAGAIN;
  }

  // Names the receiver each time, so that a journal that was started again gets the next entry.
  bool send(std::string_view entry, int file, int flags) {
    iovec data{const_cast<char*>(entry.data()), entry.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{.msg_name = &address_, .msg_namelen = sizeof(address_), .msg_iov = &data, .msg_iovlen = 1};
    if (file >= 0) {
      message.msg_control = control;
      message.msg_controllen = sizeof(control);
      cmsghdr* header = CMSG_FIRSTHDR(&message);
      header->cmsg_level = SOL_SOCKET;
      header->cmsg_type = SCM_RIGHTS;
      header->cmsg_len = CMSG_LEN(sizeof(int));
      std::memcpy(CMSG_DATA(header), &file, sizeof(file));
    }
    ssize_t sent;
    do sent = sendmsg(socket_, &message, MSG_NOSIGNAL | flags);
    while (sent < 0 && errno == EINTR);
    return sent >= 0;
  }

  // What is too large for a datagram goes as a sealed file in memory.
  bool send_as_file(std::string_view entry, int flags) {
    int file = memfd_create("log entry", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (file < 0) return true;
    const bool whole = ::write(file, entry.data(), entry.size()) == static_cast<ssize_t>(entry.size()) &&
                       fcntl(file, F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE | F_SEAL_SEAL) == 0;
    const bool must_wait = whole && !send({}, file, flags) && errno == EAGAIN;
    close(file);
    return !must_wait;
  }

  int socket_ = -1;
  sockaddr_un address_{};
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::string> waiting_;
  std::size_t size_ = 0, lost_ = 0;  // bytes of those that wait; lines that had no place
};

}  // namespace

std::unique_ptr<Sink> open_journal(const char* socket) { return std::make_unique<Journal>(socket); }

}  // namespace logging

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "logging/outputs.hpp"
#include "text/system_error.hpp"

namespace logging {
namespace {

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

// Speaks the journal's own protocol: one datagram an entry, made of fields.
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
  ~Journal() override { close(socket_); }

  void write(Level level, const std::string& target, const std::string& message) override {
    // The length before the message lets it have line breaks.
    std::uint64_t length = message.size();
    std::string entry = fmt::format("PRIORITY={}\nSYSLOG_IDENTIFIER={}\nTARGET={}\nMESSAGE\n", priority(level),
                                    program_invocation_short_name, target);
    entry.append(reinterpret_cast<const char*>(&length), sizeof(length));
    entry += message + '\n';
    if (!send(entry, -1) && (errno == EMSGSIZE || errno == ENOBUFS)) send_as_file(entry);
  }

 private:
  // Names the receiver each time, so that a journal that was started again gets the next entry.
  bool send(std::string_view entry, int file) {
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
    do sent = sendmsg(socket_, &message, MSG_NOSIGNAL);
    while (sent < 0 && errno == EINTR);
    return sent >= 0;
  }

  // What is too large for a datagram goes as a sealed file in memory.
  void send_as_file(std::string_view entry) {
    int file = memfd_create("log entry", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (file < 0) return;
    if (::write(file, entry.data(), entry.size()) == static_cast<ssize_t>(entry.size()) &&
        fcntl(file, F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE | F_SEAL_SEAL) == 0)
      send({}, file);
    close(file);
  }

  int socket_ = -1;
  sockaddr_un address_{};
};

}  // namespace

std::unique_ptr<Sink> open_journal(const char* socket) { return std::make_unique<Journal>(socket); }

}  // namespace logging

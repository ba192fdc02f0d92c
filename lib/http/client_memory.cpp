#include "http/client_memory.hpp"

#include <sys/socket.h>

namespace http {

constexpr std::size_t kMostMemory = 256 << 20;  // for all clients
constexpr std::size_t kOwnMemory = 32 << 10;    // of a connection; what it keeps counts in steps as large

static async::Stock& memory_of_clients() {
  static auto& all = *new async::Stock(kMostMemory);
  return all;
}

void ClientMemory::count_for(const std::string& client, int descriptor) {
  holding_.emplace(memory_of_clients(), client, [descriptor] { ::shutdown(descriptor, SHUT_RDWR); });
  holding_->hold(kOwnMemory);
}

void ClientMemory::end_largest() { memory_of_clients().make_room(); }

void ClientMemory::keep(std::size_t bytes) {
  const std::size_t steps = kept_ / kOwnMemory;
  kept_ += bytes;
  if (holding_ && kept_ / kOwnMemory != steps) holding_->hold((kept_ / kOwnMemory + 1) * kOwnMemory);
}

void ClientMemory::keep_arrived(std::size_t bytes) {
  arrived_ += bytes;
  keep(bytes);
}

}  // namespace http

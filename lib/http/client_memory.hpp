// What a client makes a server keep for one connection. All clients share some memory; when that or the descriptors are
// used up, a connection of whoever keeps most ends. Only for the sources of this library.
#pragma once
#include <optional>
#include <utility>

#include "async/holding.hpp"

namespace http {

class ClientMemory {
 public:
  static constexpr std::size_t kWaitingAnswer = 192 << 10;  // what makes an answer, while the peer takes none of it

  // What is kept counts as the client's from now on, until end(). That must come before the descriptor is closed, as
  // its number may be another connection's then.
  void count_for(const std::string& client, int descriptor);
  void end() { holding_.reset(); }

  void keep(std::size_t bytes);  // give_back() as many
  void give_back(std::size_t bytes) { keep(-bytes); }

  void keep_arrived(std::size_t bytes);
  void forget_arrived() { give_back(std::exchange(arrived_, 0)); }

  static void end_largest();

 private:
  std::optional<async::Holding> holding_;
  std::size_t kept_ = 0, arrived_ = 0;
};

}  // namespace http

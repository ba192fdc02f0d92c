// Connections that wait for their next request. Only for the sources of this library.
#pragma once
#include <boost/asio/execution_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <map>

#include "http/connector.hpp"

namespace http {

inline constexpr auto kMostIdle = std::chrono::seconds(90);

// Those of one loop. They outlive their client by 90 s at most.
class IdleConnections : public boost::asio::execution_context::service {
 public:
  using key_type = IdleConnections;
  static boost::asio::execution_context::id id;
  static IdleConnections& on(const async::Loop& loop);

  explicit IdleConnections(boost::asio::execution_context& loop);

  // Clients with other options, above all for TLS, never share a connection.
  using Key = std::pair<std::shared_ptr<const SimpleClientOptions>, Server>;

  // The latest one that the server still holds open, or null if it has waited for longer than `most`.
  std::shared_ptr<Socket> take(const Key& key, Clock::duration most);
  void keep(Key key, std::shared_ptr<Socket> socket);

 private:
  struct Idle {
    std::shared_ptr<Socket> socket;
    Clock::time_point since;
  };

  void sweep();
  void shutdown() override;

  std::multimap<Key, Idle> connections_;
  boost::asio::steady_timer timer_;
};

}  // namespace http

// Connections that wait for their next request. Only for the sources of this library.
#pragma once
#include <boost/asio/execution_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <map>

#include "http/connector.hpp"

namespace http {

// Those of one loop. They outlive their client by 90 s at most.
class IdleConnections : public boost::asio::execution_context::service {
 public:
  using key_type = IdleConnections;
  static boost::asio::execution_context::id id;
  static IdleConnections& on(const async::Loop& loop);

  explicit IdleConnections(boost::asio::execution_context& loop);

  // Clients with other options, above all for TLS, never share a connection.
  using Key = std::pair<std::shared_ptr<const SimpleClientOptions>, Server>;

  std::shared_ptr<Socket> take(const Key& key);  // the latest that the server still holds open, or null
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

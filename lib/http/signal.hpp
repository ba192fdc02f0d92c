// One coroutine waits until another one of its loop has changed something. Includes Asio operations.
#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "async/async.hpp"

namespace http {

class Signal {
 public:
  using Time = boost::asio::steady_timer::time_point;

  explicit Signal(const async::Loop& loop) : timer_(loop) {}

  void notify() { timer_.cancel(); }

  // Until the next notify(), or until `end`. Look again at what you wait for: it may be too early.
  Async<void> wait(Time end = Time::max()) {
    timer_.expires_at(end);
    co_await timer_.async_wait(boost::asio::as_tuple(boost::asio::use_awaitable));
  }

 private:
  boost::asio::steady_timer timer_;
};

}  // namespace http

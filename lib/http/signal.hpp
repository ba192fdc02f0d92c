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

  void notify() {
    if (waiting_) waiting_->cancel();
  }

  // Until the next notify(), or until `end`. Look again at what you wait for: it may be too early.
  Async<void> wait(Time end = Time::max()) {
    boost::asio::steady_timer timer(co_await boost::asio::this_coro::executor, end);
    struct Waiting {
      Signal& signal;
      boost::asio::steady_timer* own;
      ~Waiting() {
        if (signal.waiting_ == own) signal.waiting_ = nullptr;
      }
    } waiting{*this, waiting_ = &timer};
    co_await timer.async_wait(boost::asio::as_tuple(boost::asio::use_awaitable));
  }

 private:
  boost::asio::steady_timer* waiting_ = nullptr;
};

}  // namespace http

#include "http/client.hpp"

#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "http/exchange.hpp"

namespace http {

namespace asio = boost::asio;

Async<Response> send_over_unix_socket(std::string path, Request request) {
  if (path.empty() || path.front() == '\0') throw Error("empty path for unix socket");
  Socket::Handle handle(co_await asio::this_coro::executor);
  co_await handle.async_connect(asio::local::stream_protocol::endpoint(path), asio::use_awaitable);
  co_return co_await exchange(std::make_shared<Socket>(std::move(handle)), std::move(request));
}

}  // namespace http

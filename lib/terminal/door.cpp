#include "terminal/door.hpp"

#include <netinet/in.h>
#include <sys/socket.h>

#include "http/client.hpp"
#include "schema/codec.hpp"
#include "sys/fd.hpp"
#include "sys/password.hpp"
#include "text/complain.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace terminal {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 60s;
constexpr auto kTimeToIntroduce = 10s;
constexpr std::size_t kMostIntroduction = 4096;

// A connection whose first bytes were read already.
class Continued final : public http::Stream {
 public:
  Continued(std::shared_ptr<http::Stream> rest, std::string first) : rest_(std::move(rest)), first_(std::move(first)) {}
  Async<std::string> read() override {
    if (first_.empty()) co_return co_await rest_->read();
    co_return std::exchange(first_, {});
  }
  Async<void> write(std::string data) override { return rest_->write(std::move(data)); }
  Async<void> finish() override { return rest_->finish(); }

 private:
  std::shared_ptr<http::Stream> rest_;
  std::string first_;
};

struct Admission {
  Door door;
  std::uint16_t port = 0;
  async::Latch done;
  std::shared_ptr<http::Stream> client;
};

std::uint16_t port_of(int listener) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  if (::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) != 0) throw SystemError();
  return ntohs(address.ss_family == AF_INET6 ? reinterpret_cast<sockaddr_in6&>(address).sin6_port
                                             : reinterpret_cast<sockaddr_in&>(address).sin_port);
}

// Tickets that were made with earlier terminals at this port are signed as well.
Async<void> check_ticket(std::shared_ptr<const Admission> admission, std::string user, std::string ticket) {
  if (!sys::equal_secrets(ticket, admission->door.ticket)) throw Error("a client brought another ticket");
  if (!user.contains('@')) user += "@pam";
  const Door& door = admission->door;
  const JsonValue login = {{"username", user},
                           {"password", ticket},
                           {"path", door.path},
                           {"privs", door.privilege},
                           {"port", admission->port}};
  const http::Response answer = co_await http::send_over_unix_socket(
      door.auth_socket, {.method = "POST",
                         .target = "/api2/json/access/ticket",
                         .headers = {{"Host", "localhost"}, {"Content-Type", "application/json"}},
                         .body = schema::write_json(login)});
  if (answer.status != 200) throw Error("the ticket of '{}' was refused", text::on_one_line(user));
}

Async<std::shared_ptr<http::Stream>> identify(std::shared_ptr<const Admission> admission,
                                              std::shared_ptr<http::Stream> client) {
  std::string text;
  while (!text.contains('\n')) {
    const std::string more = co_await client->read();
    if (more.empty()) throw Error("a client left without a ticket");
    text += more;
    if (text.size() > kMostIntroduction) throw Error("a client sent no ticket");
  }
  const std::size_t end = text.find('\n'), colon = text.find(':');
  if (colon > end) throw Error("a client sent no ticket");
  co_await check_ticket(std::move(admission), text.substr(0, colon), text.substr(colon + 1, end - colon - 1));
  co_return std::make_shared<Continued>(std::move(client), text.substr(end + 1));
}

Async<void> examine(std::shared_ptr<Admission> admission, int socket) {
  try {
    auto client = co_await http::adopt_stream(socket);
    client = co_await async::with_time_limit(kTimeToIntroduce, identify(admission, std::move(client)));
    if (admission->done.is_set()) co_return;
    admission->client = std::move(client);
    admission->done.set();
  } catch (const std::exception& error) {
    text::complain("{}", error.what());
  }
}

Async<void> receive_clients(std::shared_ptr<Admission> admission) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  while (true) {
    co_await async::readable(admission->door.listener);
    const int socket = ::accept4(admission->door.listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (socket >= 0) async::spawn(loop, examine(admission, socket));
  }
}

Async<void> wait_for_client(std::shared_ptr<Admission> admission) {
  co_await async::race(receive_clients(admission), admission->done.wait());
}

}  // namespace

Async<std::shared_ptr<http::Stream>> admit_client(Door door) {
  const sys::Fd listener(door.listener);
  auto admission = std::make_shared<Admission>(std::move(door), port_of(listener.get()));
  try {
    co_await async::with_time_limit(kPatience, wait_for_client(admission));
  } catch (const async::TimedOut&) {
    throw Error("nobody came in time");
  }
  co_return admission->client;
}

}  // namespace terminal

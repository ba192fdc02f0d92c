#include "server/host/terminals.hpp"

#include "access-control/user_info.hpp"
#include "auth-api/request_auth.hpp"
#include "daemon/state.hpp"
#include "http/websocket.hpp"

namespace server {

identity::Userid terminal_user(const router::RpcEnvironment& env) {
  const identity::Authid caller = access_control::caller_of(env);
  if (caller.is_token()) throw Error("API tokens cannot access this API endpoint");
  return caller.user;
}

static Async<void> run_until_stop(TerminalRelay relay, std::shared_ptr<http::Stream> connection) {
  const daemons::Busy until_its_end;
  auto browser = std::make_shared<http::WebSocket>(std::move(connection), http::WebSocket::Side::server);
  co_await async::race(relay(std::move(browser)), daemons::stop_latch().wait());
}

http::Response open_terminal(const http::Request& request, std::string_view ticket, std::string_view binding,
                             TerminalRelay relay) {
  auth_api::verify_terminal_ticket(ticket, auth_api::keyring(), binding);
  http::Response response = http::websocket_handshake(request.headers);
  response.upgrade = [relay = std::move(relay)](std::shared_ptr<http::Stream> connection) {
    return run_until_stop(relay, std::move(connection));
  };
  return response;
}

}  // namespace server

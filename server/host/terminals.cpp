/*
 * Opens terminals over a websocket and watches that their owners keep the right to them.
 * open_terminal checks the ticket and prepares the handshake; the relay starts when the response's
 * upgrade is called with the connection. From then on the relay, the stop of the daemon and the
 * loss of the right race, and the first to finish ends the terminal.
 */
#include "server/host/terminals.hpp"

#include "access-control/sessions.hpp"
#include "access-control/user_info.hpp"
#include "auth-api/request_auth.hpp"
#include "daemon/state.hpp"
#include "http/websocket.hpp"
#include "logging/log.hpp"

namespace server {

// A withdrawn right can thus go unnoticed for about this long.
constexpr auto kTimeBetweenLooks = std::chrono::seconds(10);

identity::Userid terminal_user(const router::RpcEnvironment& env) {
  const identity::Authid caller = access_control::caller_of(env);
  if (caller.is_token()) throw Error("API tokens cannot access this API endpoint");
  return caller.user;
}

// Files that can't be read say nothing against him: perhaps he is mending them in this very terminal.
static bool may_go_on(const TerminalOwner& owner, const access_control::SessionSalt& salt) {
  // The second part stays empty: the rights looked at are his own, not those of a token.
  const identity::Authid user{owner.user, {}};
  try {
    const auto users = access_control::CachedUserInfo::load();
    // All three must hold. A session salt that differs from the one at the start ends the terminal
    // even if he still has the right.
    return users->is_active(user) && users->holds(user, owner.path, access_control::kSysConsole) &&
           access_control::session_salt(owner.user) == salt;
  } catch (const std::exception&) {
    return true;
  }
}

static Async<void> wait_for_loss_of_right(TerminalOwner owner) {
  // Taken once at the start, as the value that later looks are compared with.
  const access_control::SessionSalt salt = access_control::session_salt(owner.user);
  while (may_go_on(owner, salt)) co_await async::sleep(kTimeBetweenLooks);
  logging::info("the terminal of '{}' ends with his right to it", owner.user.to_string());
}

static Async<void> run(TerminalOwner owner, TerminalRelay relay, std::shared_ptr<http::Stream> connection) {
  // A local of the coroutine, so it lasts as long as the terminal does.
  const daemons::Busy until_its_end;
  auto browser = std::make_shared<http::WebSocket>(std::move(connection), http::WebSocket::Side::server);
  co_await async::race(relay(std::move(browser)),
                       async::race(daemons::stop_latch().wait(), wait_for_loss_of_right(std::move(owner))));
}

http::Response open_terminal(const http::Request& request, std::string_view ticket, std::string_view binding,
                             TerminalOwner owner, TerminalRelay relay) {
  // Comes first, so that a bad ticket throws before there is a handshake to answer with.
  auth_api::verify_terminal_ticket(ticket, auth_api::keyring(), binding);
  http::Response response = http::websocket_handshake(request.headers);
  response.upgrade = [owner = std::move(owner), relay = std::move(relay)](std::shared_ptr<http::Stream> connection) {
    // Owner and relay are copied into the coroutine, which therefore doesn't depend on how long
    // this closure lives.
    return run(owner, relay, std::move(connection));
  };
  return response;
}

}  // namespace server

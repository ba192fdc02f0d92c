// Logging in and out. Tickets are signed here, in the privileged daemon.
#include "access-control/user_info.hpp"
#include "async/party.hpp"
#include "auth-api/request_auth.hpp"
#include "logging/log.hpp"
#include "server/api/access/access.hpp"
#include "server/api/returning.hpp"
#include "server/auth/realms.hpp"
#include "server/auth/session.hpp"
#include "sys/password.hpp"
#include "tfa/login.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::CachedUserInfo;
using access_control::SessionSalt;
using auth_api::AuthTicket;
using auth_api::Secret;
using identity::Userid;

struct CreateTicket {
  Userid username;
  std::optional<Secret> password;
  std::optional<std::string> path, privs;
  std::optional<std::uint16_t> port;
  std::optional<Secret> tfa_challenge;

  static constexpr std::string_view kPath = "Verify ticket, and check if user have access 'privs' on 'path'.";

  static constexpr RecordOptions options{.description = "The parameter object for creating new ticket."};
  static constexpr auto fields() {
    return Fields{field<&CreateTicket::username>("User ID"),
                  field<&CreateTicket::password>(
                      "The secret password. This can also be a valid ticket. Only optional if the ticket is\n"
                      "provided in a cookie header and only if the endpoint supports this."),
                  field<&CreateTicket::path>(kPath),
                  field<&CreateTicket::privs>(kPath),
                  field<&CreateTicket::port>("Port for verifying terminal tickets.",
                                             IntegerSchema{.minimum = 0, .maximum = 65535}),
                  field<&CreateTicket::tfa_challenge>("The signed TFA challenge string the user wants to respond to.")};
  }
};

struct Outcome {
  bool only_confirmed = false;           // a terminal's ticket was right; there is no new one
  std::optional<std::string> challenge;  // to be answered before the login is complete
};

bool is_active(const Userid& user) { return CachedUserInfo::load()->is_active({user, {}}); }

void check_terminal_ticket(const CreateTicket& login) {
  auto privilege = std::ranges::find(access_control::kPrivileges, *login.privs, &access_control::Privilege::name);
  try {
    auth_api::verify_terminal_ticket(login.password->reveal(), auth_api::keyring(),
                                     auth_api::terminal_binding(login.username, *login.path, *login.port));
    if (privilege == access_control::kPrivileges.end()) throw Error("unknown privilege");
  } catch (const Error&) {
    throw Error("No such privilege");
  }
  CachedUserInfo::load()->check_privs({login.username, {}}, access_control::split_acl_path(*login.path),
                                      privilege->bit);
}

// A ticket in place of the password. Nothing where it is none: it may still be a password.
std::optional<Outcome> check_ticket(const CreateTicket& login) {
  const std::string& text = login.password->reveal();
  if (text.starts_with("ZEK:")) {
    Userid user;
    try {
      user = auth_api::user_of_ticket(text);
    } catch (const Error&) {
      return std::nullopt;
    }
    if (user != login.username) throw Error("ticket login failed - wrong userid");
    return Outcome{};
  }
  if (!login.path || !login.privs || !login.port || !text.starts_with("ZEKTERM:")) return std::nullopt;
  check_terminal_ticket(login);
  return Outcome{.only_confirmed = true};
}

// The challenge comes signed with the first step's answer, bound to the user whose password was right.
std::string binding_of(const Userid& user, const SessionSalt& salt) { return user.to_string() + salt.value_or(""); }

void check_second_factor_step(const CreateTicket& login) {
  const std::string binding = binding_of(login.username, access_control::session_salt(login.username));
  const std::string data =
      AuthTicket::parse(login.tfa_challenge->reveal())
          .verify(auth_api::keyring(), auth_api::kLoginPrefix, binding, auth_api::kSecondFactorAge);
  if (!data.starts_with(auth_api::kSecondFactorMark)) throw Error("invalid tfa challenge");
  tfa::verify_response(login.username, data.substr(auth_api::kSecondFactorMark.size()), login.password->reveal());
}

// Nobody learns from the time it takes which users exist and are active: their PAM accounts may not be touched, but a
// hash is computed for all.
Async<void> check_password(CreateTicket login, auth_api::ClientIp client) {
  if (is_active(login.username))
    co_return co_await auth::check_password(login.username, *login.password, std::move(client));
  co_await async::checking_password([=] { sys::hash_password_yescrypt(login.password->reveal()); });
  throw Error("user account disabled or expired.");
}

bool is_session_of(const Userid& user, const std::string& ticket) try {
  return auth_api::user_of_ticket(ticket) == user && is_active(user);
} catch (const Error&) {
  return false;
}

// Logins that need no password. Nothing where it must be checked.
std::optional<Outcome> check_without_password(const CreateTicket& login) {
  if (!is_active(login.username)) return std::nullopt;
  if (!login.tfa_challenge) return check_ticket(login);
  check_second_factor_step(login);
  return Outcome{};
}

// Throws why the login is refused. A session that still holds renews itself; any other is as good as none.
Async<Outcome> check_login(CreateTicket login, std::vector<std::string> sessions, auth_api::ClientIp client) {
  const auto holds = [&](const std::string& ticket) { return is_session_of(login.username, ticket); };
  if (!login.tfa_challenge && std::ranges::any_of(sessions, holds)) co_return Outcome{};
  if (!login.password) throw Error("the session doesn't hold any more");
  if (const auto outcome = co_await async::blocking([=] { return check_without_password(login); })) co_return *outcome;
  co_await check_password(login, std::move(client));
  co_return Outcome{.challenge =
                        co_await async::blocking([=] { return tfa::authentication_challenge(login.username); })};
}

http::Response ask_for_second_factor(const Userid& user, const SessionSalt& salt, std::string_view challenge) {
  AuthTicket ticket(std::string(auth_api::kLoginPrefix), fmt::format("{}{}", auth_api::kSecondFactorMark, challenge));
  return auth::login_answer(
      {.csrf_token = "invalid", .ticket = ticket.sign(auth_api::keyring(), binding_of(user, salt)), .username = user});
}

bool has_account(const std::string& user) try { return CachedUserInfo::load()->knows(user); } catch (const Error&) {
  return false;
}

// Whatever else comes from his address, which may be a proxy's, the logs tell why somebody with an account is refused.
void log_refusal(const RpcEnvironment& env, const Userid& user, std::string_view reason) {
  const std::string name = user.to_string();
  const logging::CountFor own(has_account(name) ? "refused logins of " + name : async::current_party());
  env.log_auth_failure(name, reason);
}

// Only the log learns why a login is refused.
Async<http::Response> create_ticket(http::Request request, CreateTicket login, RpcEnvironment env) {
  auth::refuse_foreign_login(request.headers);
  std::vector<std::string> sessions = auth_api::find_cookies(request.headers, auth_api::kHostCookieName);
  if (!login.password && sessions.empty()) throw Error("no password provided");
  request = {};  // many may wait for their turn
  const SessionSalt salt = access_control::session_salt(login.username);
  Outcome outcome;
  std::optional<std::string> refusal;
  try {
    outcome = co_await check_login(login, std::move(sessions), auth::client_ip(env));
  } catch (const std::exception& error) {
    refusal = error.what();
  }
  if (refusal) {
    log_refusal(env, login.username, *refusal);
    throw Error::http(401, "permission check failed.");
  }
  if (outcome.only_confirmed) co_return auth::login_answer({.username = login.username});
  if (outcome.challenge) {
    env.log_right_password(login.username.to_string());
    co_return ask_for_second_factor(login.username, salt, *outcome.challenge);
  }
  co_return auth::start_session(login.username, salt, env);
}

Async<http::Response> delete_ticket(http::Request, NoParameters, RpcEnvironment) { co_return auth::end_session(); }

}  // namespace

static constexpr ApiMethod kCreate = returning<auth::TicketResponse>(
    api_method<create_ticket>({.description = "Get a new ticket as an HttpOnly cookie. Supports tickets via cookies.",
                               .access = &world,
                               .is_protected = true}));
static constexpr ApiMethod kDelete = api_method<delete_ticket>({.access = &world, .is_protected = true});

constinit const Router ticket{.post = &kCreate, .del = &kDelete};

}  // namespace api

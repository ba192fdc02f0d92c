/*
 * Finds out who sent a request. check_request_auth() looks for a ticket cookie first and reads the
 * Authorization header only where there is none, so a refused ticket is an error even beside a
 * good token. Both ways end in an Authid that must be active in the user info loaded for this
 * request, which then goes along with the caller. init_auth() has to run before that, since it
 * settles which key file the process reads.
 */
#include "auth-api/request_auth.hpp"

#include "access-control/secret_store.hpp"
#include "access-control/sessions.hpp"
#include "access-control/user_info.hpp"
#include "config/cached_file.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace auth_api {
namespace {

using access_control::CachedUserInfo;
using identity::Authid;
using identity::Userid;

std::optional<bool> is_privileged;  // once init_auth() was called

const char* ticket_key_file() {
  if (!is_privileged) throw Error("no realm access configured");
  return *is_privileged ? kPrivateKeyFile : kPublicKeyFile;
}

Authid authenticate_ticket(const http::Request& request, std::string_view text, const CachedUserInfo& users) {
  Authid caller{user_of_ticket(text), {}};
  if (!users.is_active(caller)) throw Error("user account disabled or expired.");
  // Browsers attach cookies even to requests that other sites start, so the ticket alone is enough
  // just for GET.
  if (request.method != "GET") {
    const std::string* token = request.headers.text("CSRFPreventionToken");
    if (!token) throw Error("missing CSRF prevention token");
    verify_csrf_prevention_token(csrf_secret(), caller.user, *token, kLoginAge);
  }
  return caller;
}

// "ZEKAPIToken=user@realm!name:secret"; nothing where the header speaks of something else.
std::optional<std::string_view> find_token(const http::Headers& headers) {
  const std::string* value = headers.find("Authorization");
  // A value that is no longer than the scheme is turned away here, which keeps the index below in
  // range.
  if (!value || value->size() <= kTokenScheme.size() || !value->starts_with(kTokenScheme)) return std::nullopt;
  char separator = (*value)[kTokenScheme.size()];
  if (separator != '=' && separator != ' ') return std::nullopt;
  return std::string_view(*value).substr(kTokenScheme.size() + 1);
}

std::string decode(std::string_view part) {
  std::string decoded = text::percent_decode(part);
  if (!text::is_utf8(decoded)) throw Error("failed to decode API token header");
  return decoded;
}

// Clients send the id as it is or encoded; a name may have percent signs of its own.
Authid parse_token_id(std::string_view id, const CachedUserInfo& users) {
  const std::string decoded = decode(id);
  // With "user@realm!a%41", a token known by just that name wins; otherwise the id is read as
  // "user@realm!aA".
  if (decoded != id && users.knows(id)) return Authid::parse(id);
  return Authid::parse(decoded);
}

}  // namespace

void init_auth(bool privileged) {
  if (is_privileged) throw Error("auth context setup twice");
  // Has to be set before keyring(), which picks its file by it. Loading both keys now brings their
  // errors up at the start instead of at the first request.
  is_privileged = privileged;
  keyring();
  csrf_secret();
}

AuthKeyring keyring() {
  static config::CachedFile<AuthKeyring> cache;
  return *cache.get(ticket_key_file(), [] { return load_keyring(*is_privileged); });
}

keys::Key csrf_secret() {
  static config::CachedFile<keys::Key> cache;
  return *cache.get(kCsrfKeyFile, load_csrf_secret);
}

Userid user_of_ticket(std::string_view text) {
  const AuthTicket ticket = AuthTicket::parse(text);
  if (ticket.data().starts_with(kSecondFactorMark)) throw Error("access denied - second login factor required");
  Userid user = Userid::parse(ticket.data());
  // Until this line the name is only a claim. It selects the salt, which is signed along with the
  // ticket, so a new salt for the user ends the tickets signed with the old one.
  ticket.verify(keyring(), kLoginPrefix, access_control::session_salt(user), kLoginAge);
  return user;
}

bool is_void_ticket(std::string_view text) {
  try {
    user_of_ticket(text);
    return false;
  } catch (const Error&) {
    return true;
  }
}

std::optional<std::string> extract_cookie(std::string_view header, std::string_view name) {
  for (std::string_view piece : text::split(header, ';')) {
    // The first "=" divides, so a value may contain more of them. The first cookie of that name
    // decides: if its value isn't UTF-8, later ones aren't tried.
    const std::size_t middle = piece.find('=');
    if (middle == piece.npos || text::trim(piece.substr(0, middle)) != name) continue;
    std::string value = text::percent_decode(text::trim(piece.substr(middle + 1)));
    return text::is_utf8(value) ? std::optional(std::move(value)) : std::nullopt;
  }
  return std::nullopt;
}

std::vector<std::string> find_cookies(const http::Headers& headers, std::string_view name) {
  std::vector<std::string> found;
  for (const http::Header& header : headers)
    if (text::equals_ignoring_case(header.name, "Cookie"))
      if (auto value = extract_cookie(header.value, name)) found.push_back(std::move(*value));
  return found;
}

std::optional<std::string> find_ticket_cookie(const http::Headers& headers) {
  // Browsers take a "__Host-" cookie only from the host itself over HTTPS, not from a sibling
  // domain, so this name goes before the plain one.
  if (auto tickets = find_cookies(headers, kHostCookieName); !tickets.empty()) return tickets.front();
  if (auto tickets = find_cookies(headers, kCookieName); !tickets.empty()) return tickets.back();
  return std::nullopt;
}

Async<std::optional<rest_server::Caller>> check_request_auth(const http::Request& request) {
  auto users = CachedUserInfo::load();
  if (auto ticket = find_ticket_cookie(request.headers)) {
    Authid caller = authenticate_ticket(request, *ticket, *users);
    co_return rest_server::Caller{caller.to_string(), std::move(users)};
  }
  auto token = find_token(request.headers);
  if (!token) co_return std::nullopt;
  // The first colon divides, before anything is decoded: the secret may hold colons, while one in
  // the id has to come as "%3A".
  const std::size_t end = token->find(':');
  if (end == token->npos) throw Error("failed to split API token header");
  const Authid caller = parse_token_id(token->substr(0, end), *users);
  if (!caller.is_token()) throw Error("not an API token ID");
  const std::string id = caller.to_string();
  try {
    if (!users->is_active(caller)) throw Error("user account or token disabled or expired.");
    // Those who have called before don't wait behind a flood of wrong passwords.
    if (std::string secret = decode(token->substr(end + 1)); !access_control::token_secrets().remembers(id, secret))
      co_await async::checking_password([=] { access_control::token_secrets().verify(id, secret); });
  } catch (const Error&) {
    // Names the token that failed, with its id cut to 100 characters.
    throw with_context(fmt::format("API token '{:.100}'", id));
  }
  co_return rest_server::Caller{id, std::move(users)};
}

}  // namespace auth_api

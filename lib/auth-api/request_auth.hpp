// Who sent a request: a browser with its ticket cookie, or a program with the secret of an API token.
#pragma once
#include "auth-api/ticket.hpp"
#include "rest-server/config.hpp"

namespace auth_api {

inline constexpr std::string_view kCookieName = "ZEKAuthCookie", kHostCookieName = "__Host-ZEKAuthCookie";
inline constexpr std::string_view kTokenScheme = "ZEKAPIToken";

// Loads the keys of this process; before the first request. Only the privileged daemon may sign tickets.
void init_auth(bool privileged);
AuthKeyring keyring();
keys::Key csrf_secret();

// Who has logged in with this ticket. Throws where it doesn't hold any more, or was never complete.
identity::Userid user_of_ticket(std::string_view text);
// Whether it will hold for nobody again.
bool is_void_ticket(std::string_view text);

std::optional<std::string> extract_cookie(std::string_view header, std::string_view name);
// A cookie's values in the order of the headers that hold it.
std::vector<std::string> find_cookies(const http::Headers& headers, std::string_view name);
// The ticket in the request's cookies; the one that scripts can't read comes first.
std::optional<std::string> find_ticket_cookie(const http::Headers& headers);

// For the REST server: nothing where the request has no credentials, an error where they are refused.
Async<std::optional<rest_server::Caller>> check_request_auth(const http::Request& request);

}  // namespace auth_api

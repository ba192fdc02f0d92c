/*
 * Builds the HTTP answers for logins and logouts. start_session() signs a ticket for a user
 * already proved, puts it into a cookie, and gives the page only the unsigned part and a CSRF
 * token. end_session() sends the same cookie, empty and expired. Both set it through set_cookie(),
 * which encodes the value and adds the fixed attributes.
 */
#include "server/auth/session.hpp"

#include "auth-api/request_auth.hpp"
#include "schema/record.hpp"
#include "text/url.hpp"

using namespace schema;

namespace auth {
namespace {

// The data goes in as it is, so it must be complete JSON already: {} gives
// {"data":{},"status":200,"success":true}.
http::Response answer_with(std::string_view data) {
  return {.body = fmt::format(R"({{"data":{},"status":200,"success":true}})", data)};
}

// What may stand in a cookie as it is. Names of users may hold anything else, and whoever reads a cookie decodes it.
constexpr std::string_view kCookieCharacters = "!#$&'()*+-./:<=>?@[]^_`{|}~";

}  // namespace

// Semicolons, commas, quotes, blanks and percent signs are not among the characters kept, so a
// value can't end early or begin an attribute, and decoding gives back exactly what went in.
void set_cookie(http::Response& response, std::string_view name, std::string_view value, std::string_view expiry) {
  response.headers.add("Set-Cookie", fmt::format("{}={}; {}Secure; SameSite=Lax; HttpOnly; Path=/;", name,
                                                 text::percent_encode(value, kCookieCharacters), expiry));
}

http::Response json_answer(std::string_view data) {
  http::Response response = answer_with(data);
  response.headers.set("Content-Type", "application/json");
  return response;
}

http::Response login_answer(const TicketResponse& answer) { return json_answer(schema::write_json(answer)); }

void refuse_foreign_login(const http::Headers& request) {
  const std::string* sender = request.text("Sec-Fetch-Site");
  // A missing header passes, as clients other than browsers don't send it. "none" stands for a
  // request the user began himself, for example from a bookmark. "same-site" is refused like
  // "cross-site": another host of the same domain is foreign too.
  if (sender && *sender != "same-origin" && *sender != "none")
    throw Error::http(403, "pages of other sites may not log in here");
}

http::Response start_session(const identity::Userid& user, const access_control::SessionSalt& salt,
                             const router::RpcEnvironment& env) {
  auth_api::AuthTicket ticket(std::string(auth_api::kLoginPrefix), user.to_string());
  // Made before the success is logged, so a failure to get the secret leaves no such line.
  std::string csrf_token = auth_api::make_csrf_token(auth_api::csrf_secret(), user);
  env.log_auth_success(user.to_string());
  std::string cookie = ticket.sign(auth_api::keyring(), salt);
  // The ticket field stays unset because the cookie carries the ticket.
  http::Response response =
      login_answer({.csrf_token = std::move(csrf_token), .ticket_info = ticket.info(), .username = user});
  set_cookie(response, auth_api::kHostCookieName, cookie);
  return response;
}

// A browser removes a cookie when one of the same name, host and path arrives with a date in the
// past. Going through set_cookie() keeps the path the same as at login.
void forget_cookie(http::Response& response, std::string_view name) {
  set_cookie(response, name, "", "Expires=Thu, 01 Jan 1970 00:00:00 GMT; ");
}

http::Response end_session() {
  http::Response response = answer_with("{}");
  forget_cookie(response, auth_api::kHostCookieName);
  return response;
}

using T = TicketResponse;
static constexpr Fields kFields{
    field<&T::csrf_token>("The CSRF prevention token.").named("CSRFPreventionToken"),
    field<&T::ticket>("The ticket as is supposed to be used in the authentication header. Not provided here if the\n"
                      "endpoint uses HttpOnly cookies to supply the actual ticket."),
    field<&T::ticket_info>("Like a full ticket, except the signature is missing. Useful in HttpOnly-contexts\n"
                           "(browsers)."),
    field<&T::username>("User ID")};

constinit const RecordOf<TicketResponse> TicketResponse::record{kFields,
                                                                {.description = "The API response for a ticket call."}};

}  // namespace auth

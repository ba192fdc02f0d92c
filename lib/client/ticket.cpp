#include "client/ticket.hpp"

#include <charconv>

#include "schema/record.hpp"

using namespace schema;

namespace client {
namespace {

struct TicketRequestParameters {
  std::optional<bool> new_format;
  std::string password, username;

  static constexpr auto fields() {
    return members<&TicketRequestParameters::new_format, &TicketRequestParameters::password,
                   &TicketRequestParameters::username>;
  }
};

struct CreateTicketResponse {
  std::optional<std::string> csrf_token, clustername, ticket, ticket_info;
  std::string username;

  static constexpr auto fields() {
    return Fields{field<&CreateTicketResponse::csrf_token>().named("CSRFPreventionToken"),
                  members<&CreateTicketResponse::clustername, &CreateTicketResponse::ticket,
                          &CreateTicketResponse::ticket_info, &CreateTicketResponse::username>};
  }
};

struct Answer {
  std::optional<CreateTicketResponse> data;

  static constexpr auto fields() { return Fields{field<&Answer::data>()}; }
};

constexpr std::string_view kInfo = "::ticketinfo";  // ends what stands in for a ticket that only a cookie holds

// The texts of PREFIX:USER:TIME::SIGNATURE that matter here.
struct LoginTicket {
  std::string_view product, userid;
};

// Takes "ABC:root@pam:1F::sig" apart into "ABC", "root@pam", "1F", an empty part and the rest
// "sig". The views that it returns point into `text`, whose characters must outlive them.
LoginTicket parse_login_ticket(std::string_view text) {
  const TicketError invalid("failed to parse ticket in response: invalid ticket");
  const auto take = [&] {
    const auto end = text.find(':');
    if (end == std::string_view::npos) throw invalid;
    const auto part = text.substr(0, end);
    text.remove_prefix(end + 1);
    return part;
  };
  const auto prefix = take(), userid = take();
  auto time = take();
  if (prefix.size() > 9 || !userid.contains('@') || userid.size() > 65535) throw invalid;

  // std::from_chars takes no leading plus.
  if (time.starts_with('+')) time.remove_prefix(1);
  std::int64_t seconds = 0;
  const auto [end, error] = std::from_chars(time.begin(), time.end(), seconds, 16);
  // The time is checked for its form and then dropped. "1F" passes; "1Fx" leaves a rest, and a
  // number beyond 64 bits gives an error.
  if (time.empty() || error != std::errc() || end != time.end()) throw invalid;
  // The double colon shows as an empty part, and something must follow it. A text that ends in
  // kInfo passes too, with "ticketinfo" in the place of the signature.
  if (!take().empty() || text.empty()) throw invalid;
  return {prefix == "KZRQUAR" ? prefix.substr(0, 3) : prefix, userid};
}

bool wants_second_factor(std::string_view ticket) {
  const auto colon = ticket.find(':');
  return colon != std::string_view::npos && ticket.substr(colon + 1).starts_with("!tfa!");
}

void check_user(std::string_view expected, std::string_view found) {
  // Both sides lose this ending, however often it is there, so "joe@pam@quarantine" and "joe@pam"
  // are the same user.
  constexpr std::string_view kQuarantine = "@quarantine";
  while (expected.ends_with(kQuarantine)) expected.remove_suffix(kQuarantine.size());
  while (found.ends_with(kQuarantine)) found.remove_suffix(kQuarantine.size());
  if (expected != found) throw TicketError("bad ticket response: returned ticket contained unexpected userid");
}

std::optional<CreateTicketResponse> read(std::string_view answer) {
  try {
    return schema::read_json<Answer>(answer, true).data;
  } catch (const Error& error) {
    throw TicketError("bad ticket response: {}", error.message());
  }
}

}  // namespace

std::string ticket_request(std::string userid, std::string password, bool new_format) {
  return schema::write_json(TicketRequestParameters{.new_format = new_format ? std::optional(true) : std::nullopt,
                                                    .password = std::move(password),
                                                    .username = std::move(userid)});
}

http::Headers ticket_authentication(std::string_view userid, const CollectedResponse& answer) {
  const auto response = read(answer.body);
  if (!response) throw TicketError("bad ticket response: missing response data");
  check_user(userid, response->username);
  const auto& text = response->ticket ? response->ticket : response->ticket_info;
  if (!text) throw TicketError("bad ticket response: no ticket information in response");
  // Has to come before the parsing, which would judge such a text as a login ticket.
  if (response->ticket && wants_second_factor(*text)) throw Error("two factor auth not supported");
  const LoginTicket ticket = parse_login_ticket(*text);
  if (response->ticket) check_user(userid, ticket.userid);
  if (!response->csrf_token) throw TicketError("bad ticket response: missing CSRFPreventionToken in ticket response");

  http::Headers headers;
  if (!text->ends_with(kInfo)) headers.add("Cookie", fmt::format("{}AuthCookie={}", ticket.product, *text));
  for (const std::string& cookie : answer.cookies)
    if (!response->ticket && cookie.contains("AuthCookie=")) headers.set("Cookie", cookie);
  headers.add("CSRFPreventionToken", *response->csrf_token);
  return headers;
}

}  // namespace client

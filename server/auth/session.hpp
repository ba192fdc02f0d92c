// What logins and logouts answer. The ticket travels in a cookie that scripts can't read.
#pragma once
#include "access-control/sessions.hpp"
#include "http/message.hpp"
#include "identity/userid.hpp"
#include "router/environment.hpp"

namespace auth {

struct TicketResponse {
  std::optional<std::string> csrf_token, ticket, ticket_info;
  identity::Userid username;

  static const schema::RecordOf<TicketResponse> record;
};

http::Response json_answer(std::string_view data);
http::Response login_answer(const TicketResponse& answer);

// One that scripts can't read. `expiry` is empty or like "Max-Age=600; ": without it the browser's end ends the cookie.
void set_cookie(http::Response& response, std::string_view name, std::string_view value, std::string_view expiry = "");

// Throws where a page of somebody else sends the login, as browsers say: its reader would go on as another user.
void refuse_foreign_login(const http::Headers& request);

// For a user who has proved who he is: a new ticket and a line in the authentication log.
http::Response start_session(const identity::Userid& user, const access_control::SessionSalt& salt,
                             const router::RpcEnvironment& env);

// The browser forgets the ticket, which itself stays valid until it is too old.
http::Response end_session();

// The browser doesn't send this cookie again.
void forget_cookie(http::Response& response, std::string_view name);

}  // namespace auth

// The login with user and password, which gives a ticket for further requests. Only for the sources of this folder.
#pragma once
#include "client/requester.hpp"
#include "http/message.hpp"
#include "text/error.hpp"

namespace client {

struct TicketError : Error {
  using Error::Error;
};

// The body of the request for a ticket.
std::string ticket_request(std::string userid, std::string password, bool new_format);

// The headers that requests with the ticket in this answer carry. Throws a TicketError if there is none, and another
// Error where the login wants a second factor.
http::Headers ticket_authentication(std::string_view userid, const CollectedResponse& answer);

}  // namespace client

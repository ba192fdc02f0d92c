// What can go wrong with a call to a remote. find_error<ClientError>(…) finds it inside other errors.
#pragma once
#include "text/error.hpp"

namespace client {

struct ClientError : Error {
  enum Kind {
    Unauthorized,  // status 401
    Api,           // the remote refused the call, and says so with `api_status` and a message
    BadApi,        // the answer is not what the call expects
    Connect,       // no node could be connected to, so nothing was sent
    Client,        // the connection broke: the remote may have got the request
    TimedOut,      // the same: nobody knows
  };

  ClientError(Kind error_kind, std::string message) : Error(std::move(message)), kind(error_kind) {}
  // Inside a catch block: what was caught becomes the cause.
  static ClientError with_cause(Kind kind, std::string message) {
    return ClientError(kind, with_context(std::move(message)));
  }
  // What a remote has to say goes into answers and logs, so it is cut after 2,000 characters.
  static ClientError api(int status, std::string_view message) {
    ClientError error(Api, fmt::format("api error (status = {}: {:.2000})", status, message));
    error.api_status = status;
    return error;
  }
  static ClientError longer_than_allowed(std::string_view explanation) {
    ClientError error(BadApi, fmt::format("api returned unexpected data - {}", explanation));
    error.too_long = true;
    return error;
  }

  // What whoever has waited in vain is told.
  static ClientError no_answer() { return {TimedOut, "the remote doesn't answer"}; }

  // From this status on, a cluster tells that one of its nodes doesn't answer.
  static constexpr int kNodeIsAway = 590;

  // Whether the remote may have done what it was asked, though the answer was no success.
  bool may_have_acted() const { return kind == BadApi || kind == Client || kind == TimedOut; }

  Kind kind;
  int api_status = 0;
  bool too_long = false;  // the answer is longer than any may be, or was still arriving when its time was up

 private:
  ClientError(Kind error_kind, Error error) : Error(std::move(error)), kind(error_kind) {}
};

}  // namespace client

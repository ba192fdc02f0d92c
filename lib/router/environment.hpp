// What an API method knows of its caller.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/address.hpp"
#include "json/value.hpp"

namespace router {

enum class RpcEnvironmentType : std::uint8_t { command_line = 0, api_daemon = 1, privileged_daemon = 2 };

// A small shared handle: copies speak of the same call.
class RpcEnvironment {
 public:
  // Takes the lines of the authentication log, each with the user who has proved to be himself, if it tells of one; the
  // command line has no such log.
  using AuthLog = std::function<void(std::optional<std::string> user, std::string line)>;

  explicit RpcEnvironment(RpcEnvironmentType type, AuthLog auth_log = {})
      : call_(std::make_shared<Call>(type, std::move(auth_log))) {}

  RpcEnvironmentType type() const { return call_->type; }

  const std::optional<std::string>& auth_id() const { return call_->auth_id; }
  void set_auth_id(std::optional<std::string> id) { call_->auth_id = std::move(id); }

  // absent on the command line
  const std::optional<http::SocketAddress>& client_address() const { return call_->client_address; }
  void set_client_address(const http::SocketAddress& address) { call_->client_address = address; }

  // Whether nobody waits for the answer any more; for methods that wait long. To be asked between waits, on their loop.
  bool is_abandoned() const { return call_->is_abandoned && call_->is_abandoned(); }
  void set_is_abandoned(std::function<bool()> ask) { call_->is_abandoned = std::move(ask); }

  // Members that stand beside "data" in the answer, such as "total" or "digest".
  const std::map<std::string, JsonValue>& result_attributes() const { return call_->result_attributes; }
  void set_result_attribute(std::string name, JsonValue value) {
    call_->result_attributes.insert_or_assign(std::move(name), std::move(value));
  }

  // For the methods that log somebody in: they work in a daemon only.
  void log_auth_success(const std::string& user) const;
  void log_right_password(const std::string& user) const;  // of somebody who is asked for a second factor now
  void log_auth_failure(std::optional<std::string_view> user, std::string_view message) const;

 private:
  void log_auth(std::optional<std::string> user, std::string line) const;

  struct Call {
    RpcEnvironmentType type;
    AuthLog auth_log;
    std::optional<std::string> auth_id;
    std::optional<http::SocketAddress> client_address;
    std::function<bool()> is_abandoned;
    std::map<std::string, JsonValue> result_attributes;
  };
  std::shared_ptr<Call> call_;
};

}  // namespace router

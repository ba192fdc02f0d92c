// What a REST server answers with: its API tree, its files, and how it learns who calls. Built at start-up, then read
// by all requests.
#pragma once
#include <filesystem>
#include <map>

#include "http/message.hpp"
#include "router/router.hpp"

namespace rest_server {

struct Caller {
  std::string auth_id;
  std::shared_ptr<const router::UserInfo> users;
};

struct ApiConfig : std::enable_shared_from_this<ApiConfig> {
  router::RpcEnvironmentType environment = router::RpcEnvironmentType::api_daemon;
  const router::Router* api = nullptr;  // below /api2/json and /api2/extjs

  // Files for every other path; the first component may name another directory.
  std::filesystem::path base_directory;
  std::map<std::string, std::filesystem::path, std::less<>> aliases;

  // Who sent the request; nothing where it has no credentials. Throws what is wrong with them.
  std::function<Async<std::optional<Caller>>(const http::Request&)> check_auth;
  std::function<Async<http::Response>(const http::Request&, router::RpcEnvironment)> index_page;

  // What a caller who is refused lacks, for the log.
  std::string (*describe_right)(const router::Permission&) = nullptr;

  // Takes protected methods to the daemon that runs them; absent where that is this one.
  std::function<Async<http::Response>(http::Request)> privileged_daemon;
  bool trust_forwarded = false;  // the peer is another daemon of ours and names the client

  std::string auth_cookie_name;  // cleared by answers with status 401

  // Whether an account has any right at all.
  bool (*has_rights)(std::string_view auth_id) = nullptr;

  // Each takes a finished line and who causes it; with an empty party, the line is always written.
  std::function<void(const std::string& party, std::string_view line)> access_log, auth_log;
};

}  // namespace rest_server

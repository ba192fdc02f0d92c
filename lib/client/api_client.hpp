// The client of one node, which proves who it is with an API token or with the ticket of a login.
#pragma once
#include <chrono>
#include <set>

#include "client/requester.hpp"
#include "http/client.hpp"

namespace client {

// What differs between hypervisor clusters and backup servers.
struct RemoteKind {
  std::uint16_t port;  // of nodes whose address names none
  std::string_view token_scheme;
  char token_separator;  // between an API token and its secret
  bool new_login_format;
};
inline constexpr RemoteKind kVxq{8006, "VXQAPIToken", '=', true};
inline constexpr RemoteKind kDqz{8007, "DQZAPIToken", ':', false};

struct NodeAddress {
  std::string host;  // name or IP address, with or without a port
  std::optional<http::Fingerprint> fingerprint;
};

// The headers that a request with this API token carries.
http::Headers token_authentication(const RemoteKind& kind, std::string_view token, std::string_view secret);

class ApiClient final : public StreamRequester {
 public:
  static constexpr std::chrono::seconds kTimeLimit{60};

  // Secrets of others that the node was told. It may repeat them whenever it says something; nobody here sees them.
  using Told = std::function<std::set<std::string>()>;

  ApiClient(const RemoteKind& kind, NodeAddress node, http::Headers authentication,
            std::chrono::milliseconds time_limit = kTimeLimit, Told told = {});

  Async<CollectedResponse> read(std::string path, LatestPiece latest) override;
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override;
  Async<http::Response> call_streaming(std::string path) override;
  Async<std::shared_ptr<http::Stream>> open_websocket(std::string path) override;

 private:
  Async<http::Response> send(http::Request request);
  Async<CollectedResponse> exchange(http::Request request, LatestPiece latest);
  Async<CollectedResponse> collect(http::Request request, std::shared_ptr<AnswerMemory> memory);
  Async<std::string> without_secrets(std::string text) const;

  http::SimpleHttpClient http_;
  std::string url_;
  http::Headers authentication_;
  std::chrono::milliseconds time_limit_;
  Told told_;
};

// Logs in with a password; the result goes on with the ticket.
Async<std::shared_ptr<ApiClient>> log_in(RemoteKind kind, NodeAddress node, std::string userid, std::string password);

// Asks a host for its certificate. Returns it as PEM text if it is not trusted and no fingerprint was given; with one,
// the connection fails as that of any client would.
Async<std::optional<std::string>> probe_tls_certificate(RemoteKind kind, NodeAddress node);

}  // namespace client

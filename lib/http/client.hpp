// Sends requests to servers.
#pragma once
#include "http/message.hpp"
#include "http/proxy.hpp"
#include "http/tls_client.hpp"

namespace http {

// No connection could be opened, so the server has not seen the request.
struct ConnectError : Error {
  using Error::Error;
};

// TLS failed, most often because of the server's certificate.
struct TlsError : ConnectError {
  TlsError(bool untrusted_certificate, std::string message)
      : ConnectError(std::move(message)), untrusted(untrusted_certificate) {}
  bool untrusted;
};

struct SimpleClientOptions {
  std::optional<ProxySettings> proxy;
  std::string agent = "quorvex-simple-http-client/0.1";
  std::uint32_t keepalive_secs = 7200;  // before the first TCP keep-alive probe
  TlsOptions tls;
};

// Keeps connections open for further requests. It can be copied and used on any loop.
class SimpleHttpClient {
 public:
  explicit SimpleHttpClient(SimpleClientOptions options = {});

  // The request's target is a whole URL. Returns once the answer's head has come. The server may be silent for a minute
  // at most, before the head and between the pieces of the body; limits for the whole answer are the caller's.
  Async<Response> send(Request request) const;

  // A websocket to the server, on a connection of its own.
  Async<std::shared_ptr<Stream>> open_websocket(Request request) const;

 private:
  std::shared_ptr<const SimpleClientOptions> options_;
};

// Sends one request over a connection of its own to a unix socket. Both bodies are streamed and nothing limits the
// time: it is for the other daemon of this machine.
Async<Response> send_over_unix_socket(std::string path, Request request);

// Connections for other protocols: a new one, and a socket that is connected already.
Async<std::shared_ptr<Stream>> open_stream(std::string host, std::uint16_t port);
Async<std::shared_ptr<Stream>> adopt_stream(int socket);

}  // namespace http

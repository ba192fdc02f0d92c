// The bytes to and from an LDAP server, with TLS or without. All of it blocks, but only until the deadline, or
// until nobody asks any more.
#pragma once
#include <chrono>
#include <openssl/bio.h>
#include <optional>
#include <stop_token>
#include <string>

#include "http/tls_client.hpp"
#include "sys/fd.hpp"

namespace ldap_client {

class Transport {
 public:
  using Clock = std::chrono::steady_clock;

  Transport(const std::string& host, std::uint16_t port, Clock::time_point until, std::stop_token asked);
  Transport(const Transport&) = delete;

  void start_tls(http::Tls tls);

  // How many bytes were moved; 0 when the server has closed the connection, and -1 when `failure` says what is wrong.
  int read(char* into, int room);
  int write(const char* data, int size);

  int socket() const { return socket_.get(); }

  Clock::time_point deadline;
  std::optional<Clock::time_point> once_heard;  // the next deadline, as soon as the server says something
  std::string failure;

 private:
  struct HangUp {
    int socket;
    void operator()() const;
  };

  static const BIO_METHOD* below_tls();

  int receive(char* into, int room);
  int send(const char* data, int size);
  int move(short readiness, auto attempt);
  int tls_result(int result);

  sys::Fd socket_;
  std::optional<std::stop_callback<HangUp>> hang_up_;
  http::Tls tls_;
};

}  // namespace ldap_client

// What tests with real connections need.
#pragma once
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <netinet/in.h>
#include <sys/socket.h>

#include "text/error.hpp"

namespace http {

// A socket that listens on the loopback address, on a free port.
struct Listener {
  Listener() {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    if (::bind(descriptor, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(descriptor, 1024) != 0)
      throw Error("can't listen");
    ::getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }

  int descriptor = ::socket(AF_INET, SOCK_STREAM, 0);  // whoever takes it closes it
  std::uint16_t port = 0;
};

// Makes NAME.key and NAME.pem, signed by itself unless the options for openssl say otherwise.
inline void make_certificate(const std::filesystem::path& folder, std::string_view name,
                             std::string_view options = "") {
  std::filesystem::create_directories(folder);
  const auto command = fmt::format(
      "cd {0} && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN={1} "
      "-keyout {1}.key -out {1}.pem {2} 2>/dev/null",
      folder.string(), name, options);
  if (std::system(command.c_str()) != 0) throw Error("can't make a certificate");
}

// The SHA-256 fingerprint of NAME.pem, as openssl prints it.
inline std::string fingerprint_of(const std::filesystem::path& folder, std::string_view name) {
  const auto command = fmt::format("openssl x509 -in {}/{}.pem -noout -fingerprint -sha256", folder.string(), name);
  std::array<char, 200> line{};
  FILE* pipe = ::popen(command.c_str(), "r");
  const bool done = std::fgets(line.data(), line.size(), pipe);
  ::pclose(pipe);
  const std::string text(line.data());
  if (!done || !text.contains('=')) throw Error("can't read a certificate");
  return text.substr(text.find('=') + 1, 95);
}

}  // namespace http

#include "keys/openssl.hpp"

#include <array>
#include <openssl/err.h>

#include "text/error.hpp"

namespace keys {

std::string take_openssl_error() {
  std::array<char, 256> text{"unknown error"};
  if (const auto code = ERR_get_error()) ERR_error_string_n(code, text.data(), text.size());
  ERR_clear_error();
  return text.data();
}

void require(bool good, std::string_view message) {
  if (!good) throw Error("{} - {}", message, take_openssl_error());
}

}  // namespace keys

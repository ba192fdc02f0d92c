#include "acme/openssl.hpp"

#include <openssl/err.h>

#include "text/error.hpp"

namespace acme {

void require(bool good, std::string_view message) {
  if (good) return;
  char text[256] = "unknown error";
  if (unsigned long code = ERR_get_error()) ERR_error_string_n(code, text, sizeof text);
  ERR_clear_error();
  throw Error("{} - {}", message, text);
}

}  // namespace acme

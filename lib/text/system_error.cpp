#include "text/system_error.hpp"

#include <cstring>

SystemError::SystemError(int error_number) : Error(text::system_error(error_number)), code(error_number) {}

namespace text {
namespace {

std::string_view or_unknown(const char* known) { return known ? known : "unknown error"; }

}  // namespace

std::string system_error(int code) {
  if (code == 0) return "unknown error";
  return fmt::format("{} (os error {})", or_unknown(strerrordesc_np(code)), code);
}

std::string named_system_error(int code) {
  if (code == 0) return "unknown error";
  return fmt::format("{}: {}", or_unknown(strerrorname_np(code)), or_unknown(strerrordesc_np(code)));
}

}  // namespace text

#include "sys/blocking.hpp"

#include <cstdlib>
#include <fmt/format.h>

namespace sys::detail {

const bool find_blocked_loops = std::getenv("FIND_BLOCKED_LOOPS") != nullptr;

void report_blocking(std::string_view what, std::string_view object, std::string_view whom) {
  fmt::print(stderr, "{} {} would hold up {}\n", what, object, whom);
  std::abort();
}

}  // namespace sys::detail

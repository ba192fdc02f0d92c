/*
 * Reads the environment variable once at program start, and ends the process with a message when a
 * forbidden wait is reported.
 */
#include "sys/blocking.hpp"

#include <cstdlib>

#include "text/complain.hpp"

namespace sys::detail {

const bool find_blocked_loops = std::getenv("FIND_BLOCKED_LOOPS") != nullptr;

void report_blocking(std::string_view what, std::string_view object, std::string_view whom) {
  text::complain("{} {} would hold up {}", what, object, whom);
  std::abort();
}

}  // namespace sys::detail

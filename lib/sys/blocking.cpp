#include "sys/blocking.hpp"

#include <cstdlib>
#include <fmt/format.h>

void sys::detail::report_blocking(std::string_view what, std::string_view object) {
  fmt::print(stderr, "{} {} would hold up an event loop\n", what, object);
  std::abort();
}

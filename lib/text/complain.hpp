// A line on standard error: text::complain("Error: {}", error.what()). Where nobody can read it, the program goes on
// all the same, and its exit status or its log tells the rest.
#pragma once
#include <cstdio>
#include <fmt/format.h>

#include "text/quote.hpp"

namespace text {

template <class... Arguments>
void complain(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
  std::fputs((for_terminal(fmt::format(format, std::forward<Arguments>(arguments)...)) + '\n').c_str(), stderr);
}

}  // namespace text

// How values and names are written inside messages.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace text {

// The text between double quotes, with backslash escapes for quotes, backslashes and what can't be printed.
std::string quoted(std::string_view text);

// "`a`", "`a` or `b`", "one of `a`, `b`, `c`".
std::string one_of(std::span<const std::string_view> names);

}  // namespace text

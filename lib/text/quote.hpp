// How values and names are written inside messages.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace text {

// The text between double quotes, with backslash escapes for quotes, backslashes and what can't be printed.
std::string quoted(std::string_view text);

// The text as it may stand in a log line or on a terminal: what can't be printed, line breaks too, as in quoted().
std::string on_one_line(std::string_view text);

// The text as a terminal may get it: control characters as \u001b, which JSON reads, too. Line feeds and tabs stay.
std::string for_terminal(std::string_view text);

// "`a`", "`a` or `b`", "one of `a`, `b`, `c`".
std::string one_of(std::span<const std::string_view> names);

}  // namespace text

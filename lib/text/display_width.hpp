#pragma once
#include <cstddef>
#include <string_view>

namespace text {

// How many columns of a terminal the text takes: two for wide characters, none for those that join the one before.
std::size_t display_width(std::string_view utf8);

}  // namespace text

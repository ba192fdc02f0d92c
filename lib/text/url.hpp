// Texts inside URLs and forms.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace text {

// Every "%" with two hexadecimal digits becomes that byte; all else stays, "+" too. The result may not be UTF-8.
std::string percent_decode(std::string_view text);

// Everything but letters, digits and what is kept gets encoded: safe as a path component and as a query value.
std::string percent_encode(std::string_view text, std::string_view kept = "-._~");

// The pairs of a form body or a query; "+" is a blank, and what is not UTF-8 is replaced.
std::vector<std::pair<std::string, std::string>> parse_form(std::string_view text);

}  // namespace text

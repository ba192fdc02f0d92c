// Numbers and flags as text, with the system's own rules and messages.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace text {

// An optional sign and decimal digits, nothing else; an Error says what is wrong.
std::int64_t parse_integer(std::string_view text);
std::uint64_t parse_unsigned(std::string_view text, std::uint64_t largest = UINT64_MAX);  // "+5" but never "-5"
std::optional<std::int64_t> to_integer(std::string_view text);
std::optional<std::uint64_t> to_unsigned(std::string_view text);  // takes a leading "+", never a "-"

// 5, 5., .5, -1e3, inf, infinity, nan; what is too large becomes infinity.
double parse_number(std::string_view text);
std::optional<double> to_number(std::string_view text);

// 1, on, yes, true and 0, off, no, false, in any case.
std::optional<bool> to_flag(std::string_view text);

// The fewest digits that read back as the same value, never with an exponent: 2, 0.5, inf, -inf, NaN.
std::string format_number(double value);

}  // namespace text

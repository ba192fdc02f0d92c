/*
 * Turns sizes such as "1.5 TB" into a number with a unit, and back into text or a count of bytes.
 * parse() peels the unit off the end of the text, and the conversions calculate with the positions
 * of the units in ByteSizeUnit.
 */
#include "schema/byte_size.hpp"

#include <cmath>

#include "text/number.hpp"
#include "text/utf8.hpp"

namespace schema {
namespace {

constexpr std::string_view kPrefixes = "KMGTP";
constexpr int kBinary = 5;  // from a decimal unit to its binary counterpart

}  // namespace

ByteSize ByteSize::parse(std::string_view text) {
  // Drops the last character if it is among the letters and returns its position there, otherwise
  // npos, so each part of a unit may be missing.
  auto take = [&](std::string_view letters) {
    std::size_t found = text.empty() ? letters.npos : letters.find(text.back());
    if (found != letters.npos) text.remove_suffix(1);
    return found;
  };
  take("Bb");
  bool is_binary = take("i") == 0;
  std::size_t prefix = take("KMGTPkmgtp");
  ByteSize size;
  // In "512 mib" the m is at 6, so the unit is 1 + 6 % 5 + 5 = 7, mib. Without a prefix the i has
  // no effect.
  if (prefix != text.npos)
    size.unit = static_cast<ByteSizeUnit>(1 + prefix % kPrefixes.size() + (is_binary ? kBinary : 0));
  size.number = text::parse_number(text::trim_end(text));
  if (!std::isfinite(size.number)) throw Error("invalid float literal");
  if (size.number < 0) throw Error("byte size may not be negative");
  return size;
}

std::string ByteSize::to_string() const {
  int index = static_cast<int>(unit);
  if (index == 0) return text::format_number(number) + " B";
  bool is_binary = index > kBinary;
  return fmt::format("{} {}{}B", text::format_number(number), kPrefixes[(index - 1) % kBinary], is_binary ? "i" : "");
}

double ByteSize::bytes() const {
  int index = static_cast<int>(unit);
  return number * (index > kBinary ? std::pow(1024, index - kBinary) : std::pow(1000, index));
}

void verify_byte_size(std::string_view text) {
  try {
    ByteSize::parse(text);
  } catch (const Error& error) {
    throw Error("byte-size parse error for '{}': {}", text, error.message());
  }
}

}  // namespace schema

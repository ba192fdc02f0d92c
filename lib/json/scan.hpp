// Finding what can't stand in a JSON string as it is.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

namespace json {

constexpr bool is_special(char c) { return c == '"' || c == '\\' || static_cast<unsigned char>(c) < 0x20; }

// The first quote, backslash or control character, or the end. Looks at eight bytes at a time: most of an answer's text
// is the inside of strings.
inline const char* find_special(const char* position, const char* end) {
  constexpr std::uint64_t ones = 0x0101010101010101, highs = 0x8080808080808080;
  auto zero_bytes = [](std::uint64_t x) { return (x - ones) & ~x; };
  for (; end - position >= 8; position += 8) {
    std::uint64_t word;
    std::memcpy(&word, position, 8);
    std::uint64_t found =
        (zero_bytes(word ^ ones * '"') | zero_bytes(word ^ ones * '\\') | ((word - ones * 0x20) & ~word)) & highs;
    if (found) return position + std::countr_zero(found) / 8;
  }
  while (position != end && !is_special(*position)) ++position;
  return position;
}

static_assert(std::endian::native == std::endian::little);

}  // namespace json

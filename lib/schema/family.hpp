// Names of numbered properties: net0, net1, …
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace schema {

struct NumberedName {
  std::string_view prefix;
  std::uint16_t index;
};

// Splits "net12" into "net" and 12. No leading zeros, at most four digits.
constexpr std::optional<NumberedName> split_numbered(std::string_view name) {
  std::size_t digits = 0;
  while (digits < name.size() && name[name.size() - 1 - digits] >= '0' && name[name.size() - 1 - digits] <= '9')
    ++digits;
  std::size_t start = name.size() - digits;
  if (digits == 0 || digits > 4 || start == 0 || (digits > 1 && name[start] == '0')) return std::nullopt;
  std::uint16_t index = 0;
  for (char digit : name.substr(start)) index = static_cast<std::uint16_t>(index * 10 + (digit - '0'));
  return NumberedName{name.substr(0, start), index};
}

}  // namespace schema

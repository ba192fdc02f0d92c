// Takes the white-space separated fields of the kernel's text files one by one. Each reader says, as a format with a
// place for the field's name, what it calls a missing one.
#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "text/error.hpp"
#include "text/number.hpp"

namespace text {

class Fields {
 public:
  explicit Fields(std::string_view text, std::string_view missing = "missing '{}'") : rest_(text), missing_(missing) {}

  std::optional<std::string_view> next() {
    constexpr std::string_view kSpace = " \t\n\f\r";
    std::size_t start = rest_.find_first_not_of(kSpace);
    if (start == rest_.npos) return std::nullopt;
    std::size_t end = std::min(rest_.find_first_of(kSpace, start), rest_.size());
    std::string_view field = rest_.substr(start, end - start);
    rest_.remove_prefix(end);
    return field;
  }

  std::string_view take(const char* name) {
    if (auto field = next()) return *field;
    throw Error(fmt::format(fmt::runtime(missing_), name));
  }
  std::uint64_t number(const char* name, std::uint64_t largest = UINT64_MAX) {
    return parse_unsigned(take(name), largest);
  }
  void skip(int count) {
    while (count-- > 0) next();
  }

 private:
  std::string_view rest_;
  std::string_view missing_;
};

}  // namespace text

// Takes the white-space separated fields of the kernel's text files one by one. Each reader says, as a format with a
// place for the field's name, what it calls a missing one.
#pragma once
#include <cstdint>
#include <string_view>

#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace text {

class Fields {
 public:
  explicit Fields(std::string_view text, std::string_view missing = "missing '{}'") : rest_(text), missing_(missing) {}

  std::string_view next() { return take_word(rest_); }  // empty behind the last
  std::string_view take(const char* name) {
    if (const std::string_view field = next(); !field.empty()) return field;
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

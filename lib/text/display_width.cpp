#include "text/display_width.hpp"

#include <clocale>
#include <cwchar>

#include "text/utf8.hpp"

namespace text {

std::size_t display_width(std::string_view utf8) {
  static const locale_t kUnicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  const locale_t before = kUnicode ? uselocale(kUnicode) : nullptr;
  std::size_t width = 0;
  while (!utf8.empty()) {
    const int columns = wcwidth(static_cast<wchar_t>(take_character(utf8)));
    width += columns < 0 ? 1 : static_cast<std::size_t>(columns);
  }
  if (before) uselocale(before);
  return width;
}

}  // namespace text

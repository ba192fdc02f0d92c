// For hash maps of texts that are searched by std::string_view:
//   std::unordered_map<std::string, int, text::Hash, std::equal_to<>>
#pragma once
#include <functional>
#include <string_view>

namespace text {

struct Hash {
  using is_transparent = void;
  std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

}  // namespace text

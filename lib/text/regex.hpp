// Regular expressions as constants: compiled on first use, shared by all threads. Matching is a search; `$` is the
// absolute end of the text; \d and \s have their Unicode meaning.
#pragma once
#include <atomic>
#include <string>
#include <string_view>

namespace re2 {
class RE2;
}

namespace text {

class Regex {
 public:
  // `expand` makes the final pattern of one that is built from named pieces.
  explicit constexpr Regex(std::string_view pattern, std::string (*expand)(std::string_view) = nullptr)
      : pattern_(pattern), expand_(expand) {}
  Regex(const Regex&) = delete;

  bool matches(std::string_view text) const;
  const re2::RE2& compiled() const;
  std::string pattern() const { return expand_ ? expand_(pattern_) : std::string(pattern_); }

 private:
  std::string_view pattern_;
  std::string (*expand_)(std::string_view);
  mutable std::atomic<const re2::RE2*> compiled_ = nullptr;
};

}  // namespace text

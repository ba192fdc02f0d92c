#include "text/regex.hpp"

#include <cstdlib>
#include <memory>
#include <re2/re2.h>

#include "text/complain.hpp"

namespace text {
namespace {

// RE2 knows \d and \s as ASCII classes only.
std::string with_unicode_classes(std::string_view pattern) {
  std::string out;
  bool in_brackets = false;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '\\' && i + 1 < pattern.size()) {
      char escaped = pattern[++i];
      if (escaped == 'd') {
        out += R"(\p{Nd})";
      } else if (escaped == 's') {
        out += in_brackets ? R"(\t-\r \x{85}\p{Z})" : R"([\t-\r \x{85}\p{Z}])";
      } else {
        out += {'\\', escaped};
      }
    } else if (in_brackets && pattern.substr(i).starts_with("[:")) {  // a named class
      std::size_t end = pattern.find(":]", i);
      out += pattern.substr(i, end - i + 2);
      i = end + 1;
    } else {
      if (pattern[i] == '[') in_brackets = true;
      if (pattern[i] == ']') in_brackets = false;
      out += pattern[i];
    }
  }
  return out;
}

}  // namespace

const re2::RE2& Regex::compiled() const {
  if (const re2::RE2* ready = compiled_.load(std::memory_order_acquire)) return *ready;
  re2::RE2::Options options;
  options.set_log_errors(false);
  options.set_max_mem(64 << 20);
  auto fresh = std::make_unique<const re2::RE2>(with_unicode_classes(pattern()), options);
  if (!fresh->ok()) {
    complain("bad pattern '{}': {}", pattern(), fresh->error());
    std::abort();
  }
  const re2::RE2* first = nullptr;  // another thread may have been faster
  if (compiled_.compare_exchange_strong(first, fresh.get(), std::memory_order_acq_rel)) return *fresh.release();
  return *first;
}

bool Regex::matches(std::string_view text) const {
  return compiled().Match({text.data(), text.size()}, 0, text.size(), re2::RE2::UNANCHORED, nullptr, 0);
}

}  // namespace text

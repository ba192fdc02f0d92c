#include "text/regex.hpp"

#include <cstdlib>
#include <memory>
#include <re2/re2.h>

#include "text/error.hpp"

namespace text {
namespace {

// RE2 knows \d and \s as ASCII classes only.
std::string with_unicode_classes(std::string pattern) {
  static const re2::RE2 digit(R"(\\d)"), space(R"(\\s)");
  re2::RE2::GlobalReplace(&pattern, digit, R"(\\p{Nd})");
  re2::RE2::GlobalReplace(&pattern, space, R"([\\t-\\r \\x{85}\\p{Z}])");
  return pattern;
}

}  // namespace

const re2::RE2& Regex::compiled() const {
  if (const re2::RE2* ready = compiled_.load(std::memory_order_acquire)) return *ready;
  re2::RE2::Options options;
  options.set_log_errors(false);
  options.set_max_mem(64 << 20);
  auto fresh = std::make_unique<const re2::RE2>(with_unicode_classes(pattern()), options);
  if (!fresh->ok()) {
    fmt::print(stderr, "bad pattern '{}': {}\n", pattern(), fresh->error());
    std::abort();
  }
  const re2::RE2* first = nullptr;  // another thread may have been faster
  if (compiled_.compare_exchange_strong(first, fresh.get(), std::memory_order_acq_rel)) return *fresh.release();
  return *first;
}

bool Regex::matches(std::string_view text) const { return re2::RE2::PartialMatch(text, compiled()); }

}  // namespace text

/*
 * Counts lines by party under a mutex and admits the first 300 of each until begin_minute() swaps
 * the counts for an empty map and reports the excess.
 */
#include "logging/line_limit.hpp"

#include <fmt/format.h>
#include <utility>

namespace logging {

constexpr std::size_t kMostLines = 300;

bool LineLimit::admits(const std::string& party) {
  if (party.empty()) return true;
  const std::lock_guard lock(mutex_);
  // Refused lines count too: after 400, begin_minute() reports 100.
  return ++lines_[party] <= kMostLines;
}

std::vector<std::string> LineLimit::begin_minute() {
  std::vector<std::string> left_out;
  const std::lock_guard lock(mutex_);
  for (const auto& [party, count] : std::exchange(lines_, {}))
    if (count > kMostLines)
      left_out.push_back(fmt::format("{} more lines of {} were left out", count - kMostLines, party));
  return left_out;
}

}  // namespace logging

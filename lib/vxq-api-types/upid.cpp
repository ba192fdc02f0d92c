/*
 * Turns the text of a task identifier into a `VxqUpid`, or throws `Error`. The pattern is checked
 * first and the rest leans on it: it fixes the number of fields and their hex widths, so the
 * pieces are indexed and converted without further checks. The whole text is kept beside the
 * parts.
 */
#include "vxq-api-types/upid.hpp"

#include <charconv>

#include "identity/upid.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace vxq {

constinit const text::Regex vxq_upid_pattern{
    R"(^UPID:[a-zA-Z0-9]([a-zA-Z0-9\-]*[a-zA-Z0-9])?:[0-9A-Fa-f]{8}:[0-9A-Fa-f]{8,9}:[0-9A-Fa-f]{8}:)"
    R"([^:\s]+:[^:\s]*:[^:\s]+:$)"};

// The result of `from_chars` isn't looked at, since the pattern lets through just 8 or 9 hex
// digits: at most 36 bits, which fit.
static std::uint64_t hex(std::string_view digits) {
  std::uint64_t value = 0;
  std::from_chars(digits.begin(), digits.end(), value, 16);
  return value;
}

VxqUpid VxqUpid::parse(std::string_view text) {
  if (!vxq_upid_pattern.matches(text)) throw Error("unable to parse UPID '{}'", text);
  // Piece 0 is "UPID", piece 1 the node. An empty id has to stay as an empty piece 6, or `authid`
  // wouldn't be piece 7.
  const auto fields = text::split(text, ':');
  return {.node = std::string(fields[1]),
          .pid = static_cast<pid_t>(hex(fields[2])),
          .pstart = hex(fields[3]),
          .starttime = static_cast<std::int64_t>(hex(fields[4])),
          .wtype = std::string(fields[5]),
          .wid = fields[6].empty() ? std::nullopt : std::optional(identity::unescape_worker_id(fields[6])),
          .authid = std::string(fields[7]),
          .text = std::string(text)};
}

}  // namespace vxq

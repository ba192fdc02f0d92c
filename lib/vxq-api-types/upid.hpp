// The identifier of a task of a hypervisor cluster: UPID:node:pid:pstart:starttime:type:id:user:
#pragma once
#include <sys/types.h>

#include "schema/codec.hpp"

namespace vxq {

extern const text::Regex vxq_upid_pattern;

struct VxqUpid {
  std::string node;
  pid_t pid = 0;
  std::uint64_t pstart = 0;  // start of that process, in the node's own count
  std::int64_t starttime = 0;
  std::string wtype;
  std::optional<std::string> wid;  // what the task works on
  std::string authid;              // who started it
  std::string text;                // the whole, as the cluster wrote it: it knows the task by nothing else

  static VxqUpid parse(std::string_view text);
  const std::string& to_string() const { return text; }

  static constexpr auto text_form() {
    return schema::StringSchema{.description = "Unique Process/Task Identifier", .format = &vxq_upid_pattern};
  }
  static constexpr std::string_view expecting_type = "a valid VXQ UPID";
};

}  // namespace vxq

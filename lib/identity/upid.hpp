// The identifier of a worker task: UPID:node:pid:pstart:task_id:starttime:type:id:user:
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>

#include "schema/codec.hpp"

namespace identity {

extern const text::Regex upid_pattern;

struct Upid {
  std::string node;  // short host name
  pid_t pid = 0;
  std::uint64_t pstart = 0;   // start of that process in clock ticks after boot: its id may be used again
  std::uint64_t task_id = 0;  // counts the tasks of one process
  std::int64_t starttime = 0;
  std::string worker_type;
  std::optional<std::string> worker_id;  // what the task works on
  std::string auth_id;                   // who started it

  static Upid parse(std::string_view text);
  std::string to_string() const;
  bool operator==(const Upid&) const = default;

  static constexpr auto text_form() {
    return schema::StringSchema{
        .description = "Unique Process/Task Identifier", .min_length = 36, .format = &upid_pattern};
  }
  static constexpr std::string_view expecting_type = "a valid UPID";
};

// For a task that this process starts now.
Upid create_upid(std::string worker_type, std::optional<std::string> worker_id, std::string auth_id);

// How the identifiers of all kinds of tasks hold what a task works on: without colons, blanks and slashes.
std::string escape_worker_id(std::string_view id);
std::string unescape_worker_id(std::string_view field);

// When this process started, as its identifiers say it.
std::uint64_t own_process_start();

}  // namespace identity

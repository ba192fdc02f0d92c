// The clock, and times as text. A point in time is the number of seconds since 1970-01-01 00:00:00 UTC.
#pragma once
#include <chrono>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

namespace sys {

// What the whole system takes for the current time.
std::chrono::system_clock::time_point now();
std::int64_t epoch_i64();  // whole seconds, the fraction dropped
double epoch_f64();

// A time that was kept and hasn't come yet tells only that the clock was set back.
bool is_past(std::int64_t epoch);

// For tests: while it lives, the clock of the whole process stands still at the given time.
class StoppedClock {
 public:
  explicit StoppedClock(double epoch) { set(epoch); }
  StoppedClock(const StoppedClock&) = delete;
  ~StoppedClock();
  void set(double epoch);
};

std::tm localtime(std::int64_t epoch);
std::tm gmtime(std::int64_t epoch);

std::string strftime_local(const char* format, std::int64_t epoch);

std::string epoch_to_rfc3339_utc(std::int64_t epoch);  // 2026-12-21T14:04:05Z
std::string epoch_to_rfc3339(std::int64_t epoch);      // 2026-12-21T15:04:05+01:00, in local time
std::string epoch_to_rfc2822(std::int64_t epoch);      // Mon, 21 Dec 2026 15:04:05 +0100, in local time

// Takes both forms. What lies past the end of its month or is 0 rolls over into the neighbouring unit.
std::int64_t parse_rfc3339(std::string_view text);

std::string read_time_zone();  // the name of the host's time zone
void set_time_zone(const std::string& name);

struct ServerTime {
  std::string timezone;
  std::int64_t time = 0;
  std::int64_t localtime = 0;  // read as UTC, it gives the local time
};
ServerTime get_server_time();

}  // namespace sys

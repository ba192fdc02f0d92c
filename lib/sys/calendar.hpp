// Recurring points in time: "daily", "mon..fri 08:00", "*-*-01 00:00 UTC".
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace sys {

// Every `step`-th value from `start` to `end`; only `start` when the step is 0.
struct ComponentValue {
  std::uint32_t start = 0;
  std::uint32_t end = 0;
  std::uint32_t step = 1;

  bool matches(std::uint32_t value) const {
    return value >= start && value <= end && (step == 0 ? value == start : (value - start) % step == 0);
  }
};

struct CalendarEvent {
  bool utc = false;
  std::uint8_t weekdays = 0;  // a bit each from Monday (1) to Sunday (64); none means every day
  // An empty list means every value.
  std::vector<ComponentValue> seconds, minutes, hours, days, months, years;
};

CalendarEvent parse_calendar_event(std::string_view text);

// The first point of the event after `last`, or nothing when there is none before the year 2200.
std::optional<std::int64_t> next_calendar_event(const CalendarEvent& event, std::int64_t last);

}  // namespace sys

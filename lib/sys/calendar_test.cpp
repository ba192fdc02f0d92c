/*
 * Parses each event text, searches for its next point from a given time and compares the answer as
 * RFC 3339 text, so that both the wall time and its offset have to be right. A second table feeds
 * in texts that are no event and compares the whole message. The fixture fixes the time zone
 * first, because events without UTC are meant in local time.
 */
#include "sys/calendar.hpp"

#include <cstdlib>
#include <gmock/gmock.h>

#include "sys/time.hpp"
#include "text/error.hpp"
#include "text/testing.hpp"

namespace sys {
namespace {

class Calendar : public testing::Test {
 protected:
  Calendar() {
    // The rule is spelled out, so no zone database is needed: UTC+1 in winter, UTC+2 from the last
    // Sunday of March until the last Sunday of October at 03:00. `tzset` makes the C library take
    // it over.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }
  ~Calendar() override {
    unsetenv("TZ");
    tzset();
  }
};

// The search is strictly after `last`: "daily" asked at midnight gives the next midnight.
// "*:5..50/20:30" means minutes 5, 25 and 45 at second 30, so 12:46 leads to 13:05:30. In autumn
// "hourly" goes from 02:00+02:00 to 02:00+01:00, the same wall time one hour later.
TEST_F(Calendar, FindsTheNextPoint) {
  struct {
    const char* event;
    const char* last;
    const char* next;
  } cases[] = {
      {"daily", "2024-05-01T12:00:00+02:00", "2024-05-02T00:00:00+02:00"},
      {"daily", "2024-05-01T00:00:00+02:00", "2024-05-02T00:00:00+02:00"},
      {"daily UTC", "2024-05-01T12:00:00+02:00", "2024-05-02T02:00:00+02:00"},
      {"00:00", "2024-12-31T23:59:59+01:00", "2025-01-01T00:00:00+01:00"},
      {"mon..fri 08:00", "2024-05-03T09:00:00+02:00", "2024-05-06T08:00:00+02:00"},
      {"Saturday..mon", "2024-05-06T00:00:00+02:00", "2024-05-11T00:00:00+02:00"},
      {"Sat..mon", "2024-05-05T00:00:00+02:00", "2024-05-06T00:00:00+02:00"},
      {"*-*-31 00:00", "2024-05-31T00:00:00+02:00", "2024-07-31T00:00:00+02:00"},
      {"*:0/15", "2024-05-01T12:16:00+02:00", "2024-05-01T12:30:00+02:00"},
      {"*:5..50/20:30", "2024-05-01T12:46:00+02:00", "2024-05-01T13:05:30+02:00"},
      {"10,14:30", "2024-05-01T10:30:00+02:00", "2024-05-01T14:30:00+02:00"},
      {"45", "2024-05-01T12:46:00+02:00", "2024-05-01T13:45:00+02:00"},
      {"minutely", "2024-05-01T12:46:00+02:00", "2024-05-01T12:47:00+02:00"},
      {"quarterly", "2024-05-01T12:46:00+02:00", "2024-07-01T00:00:00+02:00"},
      {"2-29", "2024-05-01T12:46:00+02:00", "2028-02-29T00:00:00+01:00"},
      {"2023-01-01", "2023-06-01T00:00:00+02:00", nullptr},
      {"2-30", "2023-06-01T00:00:00+02:00", nullptr},
      // The clock goes from 02:00 to 03:00, and in autumn from 03:00 back to 02:00.
      {"daily", "2024-03-30T00:00:00+01:00", "2024-03-31T00:00:00+01:00"},
      {"daily", "2024-03-31T00:00:00+01:00", "2024-04-01T00:00:00+02:00"},
      {"03:00", "2024-03-31T01:30:00+01:00", "2024-03-31T03:00:00+02:00"},
      {"hourly", "2024-10-27T02:00:00+02:00", "2024-10-27T02:00:00+01:00"},
      {"daily", "2024-10-27T00:00:00+02:00", "2024-10-28T00:00:00+01:00"},
  };
  for (const auto& [event, last, next] : cases) {
    auto found = next_calendar_event(parse_calendar_event(event), parse_rfc3339(last));
    // A null `next` stands for an event with no point left, such as 30 February.
    EXPECT_EQ(found ? epoch_to_rfc3339(*found) : "none", next ? next : "none") << event << " after " << last;
  }
}

// The quoted part shows where parsing stopped: in "1-2-3-4" three numbers make up the date and
// '-4' is left over.
TEST_F(Calendar, RefusesWhatIsNoEvent) {
  struct {
    const char* text;
    const char* message;
  } cases[] = {{"", "unable to parse calendar event at '' - date or time specification"},
               {"5..3", "unable to parse calendar event at '5..3' - range start is bigger than end"},
               {"1-32", "unable to parse calendar event at '32' - time value too large"},
               {"someday 10:00", "unable to parse calendar event at 'someday 10:00' - weekday"},
               {"10:00 x", "unable to parse calendar event at ' x' - unexpected text"},
               {"1-2-3-4", "unable to parse calendar event at '-4' - expected a number"}};
  for (const auto& [text, message] : cases) EXPECT_EQ(outcome([&] { parse_calendar_event(text); }), message);
}

}  // namespace
}  // namespace sys

/*
 * Checks the clock, the formatters and the parser against fixed times and zones. Zones are set
 * through TZ with rules written out in full, so most results don't depend on the host's zone
 * database, and the fixture takes the setting back after each test. Failures are compared by their
 * whole message, which outcome() delivers.
 */
#include "sys/time.hpp"

#include <cstdlib>
#include <gmock/gmock.h>

#include "text/error.hpp"
#include "text/testing.hpp"

namespace sys {
namespace {

class Time : public testing::Test {
 protected:
  // localtime_r need not look at TZ by itself, so tzset has to follow each change.
  static void use_zone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
  }
  // The variable belongs to the whole process; tests that run later would keep the zone.
  ~Time() override {
    unsetenv("TZ");
    tzset();
  }
};

TEST_F(Time, ClockCanBeStopped) {
  {
    StoppedClock clock(1'700'000'000.75);
    EXPECT_EQ(epoch_i64(), 1'700'000'000);
    EXPECT_DOUBLE_EQ(epoch_f64(), 1'700'000'000.75);
    // Before 1970 the fraction is dropped towards zero too.
    clock.set(-0.5);
    EXPECT_EQ(epoch_i64(), 0);
  }
  // The clock runs again after the block. Two seconds allow for the time between both readings and
  // the fraction that std::time drops.
  EXPECT_NEAR(epoch_f64(), std::time(nullptr), 2);
}

TEST_F(Time, Texts) {
  // In TZ the sign is the other way round: -5:30 lies east of Greenwich and prints as +05:30.
  use_zone("XXX-5:30");
  EXPECT_EQ(epoch_to_rfc3339_utc(0), "1970-01-01T00:00:00Z");
  EXPECT_EQ(epoch_to_rfc3339(1'709'208'000), "2024-02-29T17:30:00+05:30");
  EXPECT_EQ(epoch_to_rfc2822(1'709'208'000), "Thu, 29 Feb 2024 17:30:00 +0530");
  EXPECT_EQ(strftime_local("%d/%m/%Y:%H:%M:%S %z", 0), "01/01/1970:05:30:00 +0530");
  // West of Greenwich the epoch falls on the day before, and the minutes of the offset must not
  // get a sign of their own.
  use_zone("XXX3:30");
  EXPECT_EQ(epoch_to_rfc3339(0), "1969-12-31T20:30:00-03:30");
  use_zone("UTC");
  EXPECT_EQ(epoch_to_rfc3339(0), "1970-01-01T00:00:00+00:00");

  // The first second of the year 10000.
  EXPECT_EQ(outcome([] { epoch_to_rfc3339_utc(253'402'300'800); }), "epoch_to_rfc3339_utc: wrong year '10000'");
  EXPECT_EQ(outcome([] { epoch_to_rfc3339(INT64_MAX); }), "libc::localtime failed for '9223372036854775807'");
  EXPECT_EQ(outcome([] { strftime_local("", 0); }), "strftime: result len is 0 (string too large)");
}

TEST_F(Time, ParsesRfc3339) {
  // `same` is the moment written in UTC. Month 0 is the December before, and 31 February 2023 is
  // three days past the 28th, so 3 March.
  struct {
    const char* text;
    const char* same;
  } good[] = {
      {"2024-02-29T13:30:00+01:30", "2024-02-29T12:00:00Z"}, {"2024-02-29T10:30:00-01:30", "2024-02-29T12:00:00Z"},
      {"2024-00-10T00:00:00Z", "2023-12-10T00:00:00Z"},      {"2023-02-31T00:00:00Z", "2023-03-03T00:00:00Z"},
      {"2016-12-31T23:59:60Z", "2017-01-01T00:00:00Z"},      {"0000-01-01T00:00:00Z", "0000-01-01T00:00:00Z"}};
  for (const auto& [text, same] : good) EXPECT_EQ(epoch_to_rfc3339_utc(parse_rfc3339(text)), same);

  // The last text has valid fields, but its value is -1, which is also how timegm reports failure.
  struct {
    const char* text;
    const char* cause;
  } bad[] = {{"2024-01-01", "timestamp of unexpected length"},
             {"2024-01-01T00:00:00Z+1", "unexpected length in UTC timestamp"},
             {"2024-01-01T00:00:00+01", "unexpected length in timestamp"},
             {"2024-01-01T00:00:00.5Z", "unexpected timezone indicator"},
             {"2024-13-01T00:00:00Z", "value too large (13 > 12)"},
             {"2024-01-01 00:00:00Z", "unexpected char at pos 10"},
             {"2024-01-01T00:00:00+01-00", "unexpected char at pos 22"},
             {"1969-12-31T23:59:59Z", "libc::timegm failed for 1969-12-31T23:59:59"}};
  for (const auto& [text, cause] : bad)
    EXPECT_EQ(outcome([&] { parse_rfc3339(text); }),
              fmt::format("failed to parse rfc3339 timestamp (\"{}\") - {}", text, cause));
}

TEST_F(Time, ServerTime) {
  StoppedClock clock(1'700'000'000);
  // Five hours west, so local time is 18000 seconds behind. The zone's name comes from the host's
  // files and isn't compared.
  use_zone("XXX5");
  EXPECT_EQ(get_server_time().time, 1'700'000'000);
  EXPECT_EQ(get_server_time().localtime, 1'700'000'000 - 18000);
}

}  // namespace
}  // namespace sys

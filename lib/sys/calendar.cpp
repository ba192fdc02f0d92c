/*
 * Parses calendar events such as "mon 0:0" into lists of allowed values and finds the next moment
 * that fits them. The parser consumes its text from the front, and what is left when it fails
 * shows up in the message. An empty list, like a weekday mask of 0, allows everything; both the
 * parser and the search rely on that. The search skips days by the calendar and then moves through
 * hours, minutes and seconds.
 */
#include "sys/calendar.hpp"

#include <algorithm>
#include <chrono>

#include "sys/time.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

using std::chrono::year_month_day;

// The index of a day is its bit in the weekday mask, with monday as bit 0.
constexpr std::string_view kDays[] = {"monday", "tuesday", "wednesday", "thursday", "friday", "saturday", "sunday"};

struct Component {
  std::uint32_t bound;  // one more than the largest value
  std::uint32_t first = 0;
};
constexpr Component kYear{2200}, kMonth{13, 1}, kDay{32, 1}, kHour{24}, kMinute{60}, kSecond{60};

// Each keyword stands for an event in the ordinary notation, which then goes through the parser.
// The comparison is exact, so keywords have to be in lower case.
constexpr std::pair<std::string_view, std::string_view> kKeywords[] = {{"minutely", "*:*"},
                                                                       {"hourly", "*:0"},
                                                                       {"daily", "0:0"},
                                                                       {"weekly", "mon 0:0"},
                                                                       {"monthly", "*-1 0:0"},
                                                                       {"yearly", "1-1 0:0"},
                                                                       {"annually", "1-1 0:0"},
                                                                       {"quarterly", "1,4,7,10-1 0:0"},
                                                                       {"semiannually", "1,7-1 0:0"},
                                                                       {"semi-annually", "1,7-1 0:0"}};

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

class Parser {
 public:
  explicit Parser(std::string_view text) : rest_(text) {}
  std::string_view rest() const { return rest_; }

  CalendarEvent event() {
    if (rest_.empty()) throw Error("date or time specification");
    CalendarEvent event;
    if (is_letter(rest_[0])) {
      event.weekdays = weekdays();
      skip_blanks();
    }
    // The number of dashes decides what the date holds: two mean year, month and day, one means
    // month and day. Without any, the date stays open and every day fits.
    if (auto dashes = std::ranges::count(rest_, '-')) {
      if (dashes > 1) {
        event.years = values(kYear);
        expect('-');
      }
      event.months = values(kMonth);
      expect('-');
      event.days = values(kDay);
      skip_blanks();
    }
    // An empty list would allow any time, so each part starts with one default value. Without a
    // time all three keep it; a time without seconds keeps that of the seconds.
    event.hours = event.minutes = event.seconds = {ComponentValue{}};
    if (!rest_.empty()) time(event);
    return event;
  }

 private:
  bool take(std::string_view expected) {
    bool found = rest_.starts_with(expected);
    if (found) rest_.remove_prefix(expected.size());
    return found;
  }
  void expect(char separator) {
    if (!take({&separator, 1})) throw Error("expected '{}'", separator);
  }
  std::string_view take_while(bool (*belongs)(char)) {
    std::string_view taken = rest_.substr(0, std::ranges::find_if_not(rest_, belongs) - rest_.begin());
    rest_.remove_prefix(taken.size());
    return taken;
  }
  void skip_blanks() {
    take_while([](char c) { return c == ' ' || c == '\t'; });
  }

  std::uint8_t weekdays() {
    std::uint8_t days = 0;
    do {
      std::size_t day = weekday(), last = take("..") ? weekday() : day;
      days |= 1 << day;
      // Ranges wrap around the end of the week: "sat..mon" starts with bit 5, then sets 6 and 0.
      for (; day != last; days |= 1 << day) day = (day + 1) % 7;
    } while (take(","));
    return days;
  }
  std::size_t weekday() {
    std::string_view before = rest_;
    std::string name = text::to_lower(take_while(is_letter));
    // A day goes by its full name or its first three letters, nothing in between.
    for (std::size_t day = 0; day < std::size(kDays); ++day)
      if (name == kDays[day] || name == kDays[day].substr(0, 3)) return day;
    // Put back so that the message of parse_calendar_event() shows the word that wasn't
    // understood.
    rest_ = before;
    throw Error("weekday");
  }

  // Hours may be left out. What can't be hours is then read as minutes.
  void time(CalendarEvent& event) {
    std::string_view start = rest_;
    try {
      event.hours = values(kHour);
      expect(':');
    } catch (const Error&) {
      // Both a value too large for an hour and a missing colon lead here: "30" and "10" alone are
      // minutes 30 and 10. The hours must be emptied, or "10" would be limited to a single hour
      // instead of coming round in each.
      rest_ = start;
      event.hours.clear();
    }
    event.minutes = values(kMinute);
    if (take(":")) event.seconds = values(kSecond);
  }

  std::vector<ComponentValue> values(const Component& component) {
    if (take("*")) {
      // A plain "*" and a step of 0 both give the empty list, which allows every value.
      std::uint32_t step = take("/") ? number(component) : 0;
      if (step == 0) return {};
      return {{component.first, component.bound, step}};
    }
    std::vector<ComponentValue> list;
    do {
      std::string_view before = rest_;
      ComponentValue value{.start = number(component)};
      bool range = take("..");
      value.end = range ? number(component) : value.start;
      // Unlike weekdays, numbers don't wrap, so "22..2" is refused.
      if (value.end < value.start) {
        rest_ = before;
        throw Error("range start is bigger than end");
      }
      if (take("/")) {
        value.step = number(component);
        // A start with a step but no end runs on to the bound: as minutes, "5/10" becomes start 5,
        // end 60, step 10. With "10..30/5" the end stays 30.
        if (!range) value.end = component.bound;
      }
      list.push_back(value);
    } while (take(","));
    return list;
  }
  std::uint32_t number(const Component& component) {
    std::string_view before = rest_;
    take("+");
    std::string_view digits = take_while([](char c) { return c >= '0' && c <= '9'; });
    auto value = text::to_unsigned(digits);
    if (value && *value < component.bound) return *value;
    // Restores the text before the optional plus sign, so the message points at the whole number.
    rest_ = before;
    throw Error(digits.empty() ? "expected a number" : "time value too large");
  }

  std::string_view rest_;
};

bool matches(const std::vector<ComponentValue>& values, std::uint32_t value) {
  return values.empty() || std::ranges::any_of(values, [&](const auto& allowed) { return allowed.matches(value); });
}

bool matches_date(const CalendarEvent& event, std::chrono::sys_days day) {
  year_month_day date = day;
  // The ISO numbers run from 1 for monday to 7 for sunday; less one, they are the bits of the
  // mask.
  unsigned weekday = std::chrono::weekday(day).iso_encoding() - 1;
  return matches(event.years, static_cast<int>(date.year())) &&
         matches(event.months, static_cast<unsigned>(date.month())) &&
         matches(event.days, static_cast<unsigned>(date.day())) &&
         (event.weekdays == 0 || (event.weekdays >> weekday & 1));
}

// Midnight at the start of the day. A tm counts months from 0 and years from 1900, and the -1
// leaves it to mktime to find out whether summer time applies.
std::int64_t start_of(std::chrono::sys_days day, bool utc) {
  year_month_day date = day;
  std::tm time{.tm_mday = static_cast<int>(static_cast<unsigned>(date.day())),
               .tm_mon = static_cast<int>(static_cast<unsigned>(date.month())) - 1,
               .tm_year = static_cast<int>(date.year()) - 1900,
               .tm_isdst = -1};
  return utc ? timegm(&time) : mktime(&time);
}

}  // namespace

CalendarEvent parse_calendar_event(std::string_view text) {
  std::string_view body = text;
  bool utc = body.ends_with("UTC");
  if (utc) {
    body.remove_suffix(3);
    // The blanks before the suffix have to go as well, or "daily UTC" would not match its keyword.
    body = body.substr(0, body.find_last_not_of(' ') + 1);
  }
  for (const auto& [keyword, meaning] : kKeywords)
    if (body == keyword) body = meaning;

  Parser parser(body);
  try {
    CalendarEvent event = parser.event();
    // event() stops where its grammar ends, so text left over means that the whole was not
    // understood.
    if (!parser.rest().empty()) throw Error("unexpected text");
    event.utc = utc;
    return event;
  } catch (const Error& error) {
    throw Error("unable to parse calendar event at '{}' - {}", parser.rest(), error.message());
  }
}

// Days are searched in the calendar, times within a day by going forward in real time: that way the hour that a change
// of the clock repeats or leaves out needs no care.
std::optional<std::int64_t> next_calendar_event(const CalendarEvent& event, std::int64_t last) {
  // An end is needed because some events never occur: "2-30 0:0" would otherwise be searched for
  // without end.
  constexpr std::chrono::sys_days kEnd =
      year_month_day(std::chrono::year(kYear.bound), std::chrono::January, std::chrono::day(1));
  // The result lies after last, even if last itself fits the event.
  std::int64_t next = last + 1;
  while (true) {
    std::tm time = event.utc ? gmtime(next) : localtime(next);
    // The start of the next hour on the clock: at 10:20:30 it is 3600 - 1200 - 30 = 2370 seconds
    // away.
    std::int64_t next_hour = next + 3600 - time.tm_min * 60 - time.tm_sec;
    std::chrono::sys_days today = year_month_day(std::chrono::year(time.tm_year + 1900),
                                                 std::chrono::month(time.tm_mon + 1), std::chrono::day(time.tm_mday));
    if (today >= kEnd) return std::nullopt;
    if (!matches_date(event, today)) {
      do today += std::chrono::days(1);
      while (today < kEnd && !matches_date(event, today));
      if (today >= kEnd) return std::nullopt;
      // Where a clock change leaves out midnight, mktime may return a time that isn't later than
      // next; the maximum makes sure that the search moves on.
      next = std::max(start_of(today, event.utc), next_hour);
    } else if (!matches(event.hours, time.tm_hour)) {
      // Each step returns to the top, since the new hour may lie in another day. For "0:0:0 UTC"
      // and last = 0 the search starts at 1, goes by seconds to 60, by minutes to 3600 and by
      // hours to 86400, which fits.
      next = next_hour;
    } else if (!matches(event.minutes, time.tm_min)) {
      next += 60 - time.tm_sec;
    } else if (!matches(event.seconds, time.tm_sec)) {
      ++next;
    } else {
      return next;
    }
  }
}

}  // namespace sys

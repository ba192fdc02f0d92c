/*
 * Turns seconds since the epoch into text and back, and reads or changes the host's time zone.
 * epoch_i64, epoch_f64 and is_past all take their time from now(), which gives either the system
 * clock or the value in stopped_at, so one StoppedClock governs them all. The formatters break the
 * seconds down with localtime or gmtime and pass the result to date_and_time or strftime. Parsing
 * goes the other way through read_rfc3339, whose short causes parse_rfc3339 wraps together with
 * the quoted text.
 */
#include "sys/time.hpp"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <mutex>

#include "sys/file.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

using Clock = std::chrono::system_clock;

// The smallest count means that the clock runs. Zero couldn't mean that, as it is a time the clock
// may be stopped at.
constexpr Clock::rep kRunning = std::numeric_limits<Clock::rep>::min();
std::atomic<Clock::rep> stopped_at = kRunning;

// `caller` goes only into the error text. tm_year counts from 1900, so 8100 gives the year 10000,
// which no longer fits the four digits and throws.
std::string date_and_time(const char* caller, const std::tm& time) {
  int year = time.tm_year + 1900;
  if (year < 0 || year > 9999) throw Error("{}: wrong year '{}'", caller, year);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", year, time.tm_mon + 1, time.tm_mday, time.tm_hour,
                     time.tm_min, time.tm_sec);
}

// Reads the fields of a time stamp at their fixed places.
struct TimeStamp {
  // Only a view, indexed without a check of its length: read_rfc3339 must check the length before
  // it calls number() or after().
  std::string_view text;

  // Takes digits only, no sign and no blank. The limit is compared after the last digit, so "13"
  // with a largest value of 12 throws "value too large (13 > 12)".
  int number(std::size_t place, std::size_t digits, int largest) const {
    int value = 0;
    for (std::size_t i = place; i < place + digits; ++i) {
      if (text[i] < '0' || text[i] > '9') throw Error("unexpected char at pos {}", i);
      value = value * 10 + (text[i] - '0');
    }
    if (value > largest) throw Error("value too large ({} > {})", value, largest);
    return value;
  }
  int after(char separator, std::size_t place, int largest) const {
    if (text[place] != separator) throw Error("unexpected char at pos {}", place);
    return number(place + 1, 2, largest);
  }
};

std::int64_t read_rfc3339(std::string_view text) {
  // At least 20 characters are needed before text[19] may be read. The zone there then settles the
  // exact length: 20 with 'Z', 25 with an offset such as +01:00.
  if (text.size() < 20 || text.size() > 25) throw Error("timestamp of unexpected length");
  char zone = text[19];
  if (zone == 'Z') {
    if (text.size() != 20) throw Error("unexpected length in UTC timestamp");
  } else if (zone == '+' || zone == '-') {
    if (text.size() != 25) throw Error("unexpected length in timestamp");
  } else {
    throw Error("unexpected timezone indicator");
  }

  TimeStamp fields{text};
  std::tm time{};
  time.tm_year = fields.number(0, 4, 9999) - 1900;
  // tm_mon starts at 0. The month "00" becomes -1, which timegm turns into December of the year
  // before.
  time.tm_mon = fields.after('-', 4, 12) - 1;
  time.tm_mday = fields.after('-', 7, 31);
  time.tm_hour = fields.after('T', 10, 23);
  time.tm_min = fields.after(':', 13, 59);
  // 60 lets leap seconds through; timegm makes 23:59:60 the next midnight.
  time.tm_sec = fields.after(':', 16, 60);
  std::int64_t epoch = timegm(&time);
  if (epoch == -1) throw Error("libc::timegm failed for {}", text.substr(0, 19));
  if (zone == 'Z') return epoch;

  // The offset tells how far local time is ahead of UTC, so '+' is taken away: 13:30+01:30 is 5400
  // seconds ahead and gives 12:00 UTC.
  int offset = fields.number(20, 2, 23) * 3600 + fields.after(':', 22, 59) * 60;
  return zone == '+' ? epoch - offset : epoch + offset;
}

}  // namespace

Clock::time_point now() {
  // Loaded once, so that a clock started again between the comparison and the use can't hand out
  // kRunning as a time.
  Clock::rep stopped = stopped_at.load(std::memory_order_relaxed);
  return stopped == kRunning ? Clock::now() : Clock::time_point(Clock::duration(stopped));
}

// The current second counts as past already.
bool is_past(std::int64_t epoch) { return epoch <= epoch_i64(); }

// The cast drops the fraction towards zero, so -0.5 gives 0 and not -1.
std::int64_t epoch_i64() { return std::chrono::duration_cast<std::chrono::seconds>(now().time_since_epoch()).count(); }
double epoch_f64() { return std::chrono::duration<double>(now().time_since_epoch()).count(); }

// The clock runs again even if another StoppedClock still lives; the time set before isn't
// restored.
StoppedClock::~StoppedClock() { stopped_at = kRunning; }
void StoppedClock::set(double epoch) {
  stopped_at = std::chrono::round<Clock::duration>(std::chrono::duration<double>(epoch)).count();
}

std::tm localtime(std::int64_t epoch) {
  std::tm time;
  if (!localtime_r(&epoch, &time)) throw Error("libc::localtime failed for '{}'", epoch);
  return time;
}

std::tm gmtime(std::int64_t epoch) {
  std::tm time;
  if (!gmtime_r(&epoch, &time)) throw Error("libc::gmtime failed for '{}'", epoch);
  return time;
}

std::string strftime_local(const char* format, std::int64_t epoch) {
  std::tm time = localtime(epoch);
  char buffer[8192];
  // strftime returns 0 both when the buffer is too small and when the result is empty, so an empty
  // format throws as well.
  std::size_t length = std::strftime(buffer, sizeof(buffer), format, &time);
  if (length == 0) throw Error("strftime: result len is 0 (string too large)");
  return {buffer, length};
}

std::string epoch_to_rfc3339_utc(std::int64_t epoch) {
  return date_and_time("epoch_to_rfc3339_utc", gmtime(epoch)) + 'Z';
}

std::string epoch_to_rfc3339(std::int64_t epoch) {
  std::tm time = localtime(epoch);
  // Hours and minutes are worked out without the sign, which is printed once: -12600 gives 3 and
  // 210 % 60 = 30, so "-03:30".
  long offset = std::abs(time.tm_gmtoff);
  return fmt::format("{}{}{:02}:{:02}", date_and_time("epoch_to_rfc3339", time), time.tm_gmtoff < 0 ? '-' : '+',
                     offset / 3600, offset / 60 % 60);
}

// The programs never leave the "C" locale, so the names are English.
std::string epoch_to_rfc2822(std::int64_t epoch) { return strftime_local("%a, %d %b %Y %T %z", epoch); }

std::int64_t parse_rfc3339(std::string_view text) {
  try {
    return read_rfc3339(text);
  } catch (const Error& error) {
    throw Error("failed to parse rfc3339 timestamp ({}) - {}", text::quoted(text), error.message());
  }
}

std::string read_time_zone() {
  try {
    return std::string(text::trim(read_first_line("/etc/timezone")));
  } catch (const Error&) {
    std::error_code error;
    // On failure read_symlink returns an empty path and sets the error, which is looked at after
    // the conversion.
    std::string zone = text::to_utf8(std::filesystem::read_symlink("/etc/localtime", error).string());
    if (error) throw Error("failed to guess timezone - {}", text::system_error(error.value()));
    constexpr std::string_view kDatabase = "/zoneinfo/";
    // "/usr/share/zoneinfo/Europe/Berlin" gives "Europe/Berlin"; a target without the marker is
    // returned whole.
    std::size_t found = zone.rfind(kDatabase);
    return found == zone.npos ? zone : zone.substr(found + kDatabase.size());
  }
}

void set_time_zone(const std::string& name) {
  namespace fs = std::filesystem;
  // A ".." among the parts of the name is refused because it could lead out of the database.
  // Compiled zone files begin with "TZif", which the tables don't.
  const fs::path zone = "/usr/share/zoneinfo/" + name;
  std::error_code error;
  // Tables lie there too.
  if (std::ranges::find(zone, "..") != zone.end() || !fs::is_regular_file(zone, error) ||
      !read_file(zone).starts_with("TZif"))
    throw Error("No such timezone.");
  // read_time_zone prefers this file to the link, so both have to be changed.
  replace_file_atomically("/etc/timezone", name, {.mode = 0644, .owner = 0, .group = 0}, true);

  // Programs that start meanwhile find the old link or the new one.
  static std::mutex turn;
  // All threads use the same name for the fresh link and would otherwise remove or rename each
  // other's.
  const std::lock_guard lock(turn);
  const fs::path fresh = "/etc/localtime.new";
  // A link left behind by an interrupted change would make create_symlink fail. That there is none
  // is no error.
  fs::remove(fresh, error);
  fs::create_symlink(zone, fresh, error);
  if (!error) fs::rename(fresh, "/etc/localtime", error);
  if (error) throw Error("unable to change the link '/etc/localtime' - {}", text::system_error(error.value()));
}

ServerTime get_server_time() {
  // Read once, so that the two times differ by exactly the zone's offset.
  std::int64_t time = epoch_i64();
  return {.timezone = read_time_zone(), .time = time, .localtime = time + localtime(time).tm_gmtoff};
}

}  // namespace sys

/*
 * Appends lines to rrd.journal and gives them back from any journal file. rotate puts a numbered
 * name on the current file and an empty one in its place, rotated lists the numbered ones, and
 * replay reads one of them. size_ is the length of the complete lines in the current file: append
 * cuts back to it when a write fails, and rotate does nothing while it is 0.
 */
#include "metrics/journal.hpp"

#include <algorithm>
#include <charconv>
#include <fcntl.h>

#include "logging/log.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"

namespace metrics {
namespace {

constexpr auto kName = "rrd.journal";
constexpr double kLastTime = 1e11;  // of any clock; a damaged line must not close a series for ever

// The number after "rrd.journal-".
std::optional<std::uint64_t> rotation_time(const std::string& name) {
  constexpr std::string_view kStart = "rrd.journal-";
  if (!name.starts_with(kStart)) return std::nullopt;
  std::uint64_t time = 0;
  const char* last = name.data() + name.size();
  // The whole rest must be hexadecimal digits: rrd.journal-0000000b gives 11, while a missing
  // number or a further suffix gives nothing.
  auto [end, error] = std::from_chars(name.data() + kStart.size(), last, time, 16);
  if (error != std::errc{} || end != last) return std::nullopt;
  return time;
}

// Shortens the caller's line, so that calls in a row give one component after the other.
std::string_view take_part(std::string_view& line) {
  const std::size_t colon = line.find(':');
  if (colon == line.npos) throw Error("wrong number of components");
  std::string_view part = line.substr(0, colon);
  line.remove_prefix(colon + 1);
  return part;
}

}  // namespace

std::string JournalLine::to_string() const {
  return fmt::format("{}:{}:{}:{}", text::format_number(time), text::format_number(value), static_cast<int>(type),
                     path);
}

JournalLine JournalLine::parse(std::string_view line) {
  // All three parts are cut off before one is judged, so too few colons are reported first.
  const auto time = text::to_number(take_part(line));
  const auto value = text::to_number(take_part(line));
  const auto type = text::to_unsigned(take_part(line));
  if (!time || !(*time < kLastTime)) throw Error("unable to parse time");
  if (!value) throw Error("unable to parse value");
  if (!type || *type > UINT8_MAX) throw Error("unable to parse data source type");
  if (*type > 2) throw Error("got strange value for data source type '{}'", *type);
  // The rest is the path and may contain colons itself. It points into the given line and must not
  // outlive it.
  return {*time, *value, static_cast<DataSourceType>(*type), line};
}

// An existing journal is continued behind its last byte. The file is opened from path_ and
// options_, which therefore have to be declared before it.
Journal::Journal(const std::filesystem::path& directory, const sys::CreateOptions& options)
    : path_(directory / kName),
      options_(options),
      file_(sys::open_or_create_file(path_, options_)),
      size_(lseek(file_.get(), 0, SEEK_END)) {}

void Journal::append(std::string_view line) {
  std::string text(line);
  text += '\n';
  try {
    sys::write_all(file_.get(), text);
  } catch (const Error&) {
    // Without the cut, the next line would be joined to the torn one.
    const bool is_cut_off = lseek(file_.get(), 0, SEEK_END) > size_;
    if (is_cut_off && ftruncate(file_.get(), size_) != 0)
      logging::error("unable to shorten rrd journal: {}", SystemError().what());
    throw;
  }
  size_ += static_cast<off_t>(text.size());
}

void Journal::rotate(std::int64_t now) {
  if (size_ == 0) return;
  // Never over an older one, and in their order even where the clock went back.
  std::uint64_t time = static_cast<std::uint64_t>(std::max<std::int64_t>(now, 0));
  // With journals a and b and a clock at 5, the new number is c.
  for (const auto& older : rotated(path_.parent_path())) time = std::max(time, *rotation_time(older.filename()) + 1);
  // On a full disk there is no room for a new file.
  const std::filesystem::path next = path_.native() + ".new";
  // What can fail comes before file_ is replaced, so append still has the old file. The link has
  // to precede the rename, which takes the name rrd.journal from the old file; that name exists
  // throughout.
  sys::Fd file = sys::open_or_create_file(next, options_);
  std::filesystem::create_hard_link(path_, fmt::format("{}-{:08x}", path_.native(), time));
  std::filesystem::rename(next, path_);
  file_ = std::move(file);
  size_ = 0;
}

std::vector<std::filesystem::path> Journal::rotated(const std::filesystem::path& directory) {
  std::vector<std::filesystem::path> journals;
  for (const auto& entry : std::filesystem::directory_iterator(directory))
    if (rotation_time(entry.path().filename()) && entry.is_regular_file()) journals.push_back(entry.path());
  // By number, as names stop sorting correctly once a number has more than eight digits.
  std::ranges::sort(journals, {}, [](const auto& journal) { return rotation_time(journal.filename()); });
  return journals;
}

void Journal::sync(const std::filesystem::path& directory) {
  const auto sync_file = [](const std::filesystem::path& journal) {
    const sys::Fd file(::open(journal.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file && errno == ENOENT) return;  // the files of all series hold what was in it
    if (!file || fdatasync(file.get()) != 0) throw SystemError();
  };
  // In this order none is missed that is rotated meanwhile.
  sync_file(directory / kName);
  std::ranges::for_each(rotated(directory), sync_file);
}

void Journal::replay(const std::filesystem::path& journal, const std::function<void(std::string_view)>& read) {
  const sys::Fd file(::open(journal.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw SystemError();
  std::string text;
  char buffer[1 << 16];
  while (const ssize_t size = ::read(file.get(), buffer, sizeof(buffer))) {
    if (size < 0) throw SystemError();
    // What was kept from the last read contains no line end, so the search starts at the new
    // bytes.
    std::size_t start = 0, end = text.size();
    text.append(buffer, static_cast<std::size_t>(size));
    while ((end = text.find('\n', end)) != text.npos) {
      // The view is valid only during the call, as the text is erased and refilled afterwards.
      read(std::string_view(text).substr(start, end - start));
      start = ++end;
    }
    text.erase(0, start);
  }
}

}  // namespace metrics

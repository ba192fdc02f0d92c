/*
 * Keeps each entry as a JSON file in its namespace's directory, guarded by a lock file beside that
 * directory. The public operations that touch files take the lock, while `read_text` and `write`
 * rely on their caller to hold it. Names and keys are checked before they become part of a path.
 */
#include "server/remotes/remote_cache.hpp"

#include "schema/formats.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"

namespace server {

namespace fs = std::filesystem;

static void make_directory(const fs::path& path) {
  sys::CreateOptions options = sys::get_api_create_options();
  // The group may list and enter the directory, others may not.
  options.mode = 0750;
  sys::create_path(path, options, options);
}

NamespacedCache::NamespacedCache(std::string name, fs::path directory)
    : name_(std::move(name)), directory_(std::move(directory)) {
  if (!schema::identifier_pattern.matches(name_)) throw Error("invalid namespace: '{}'", name_);
}

// The new check takes the place of an earlier one. It is asked in `write` alone, so reading and
// erasing go on as before.
NamespacedCache NamespacedCache::while_wanted(std::function<bool()> is_wanted) const {
  NamespacedCache cache = *this;
  cache.is_wanted_ = std::move(is_wanted);
  return cache;
}

void NamespacedCache::erase(std::string_view key) const {
  const auto guard = lock(sys::LockKind::kExclusive);
  fs::remove(path_of(key));
}

void NamespacedCache::clear() const {
  const auto guard = lock(sys::LockKind::kExclusive);
  // The lock file lies outside this directory and stays, so whoever waits for it still shares it
  // with those who come later.
  fs::remove_all(directory_ / name_);
}

sys::FileLockGuard NamespacedCache::lock(sys::LockKind kind) const {
  try {
    make_directory(directory_);
    return sys::open_file_locked(directory_ / fmt::format(".{}.lock", name_), std::chrono::seconds(10), kind,
                                 sys::get_api_create_options());
  } catch (const Error& error) {
    throw Error("error: {}", error.message());
  }
}

fs::path NamespacedCache::path_of(std::string_view key) const {
  if (!schema::identifier_pattern.matches(key)) throw Error("invalid key: '{}'", key);
  return directory_ / name_ / fmt::format("{}.json", key);
}

std::optional<std::string> NamespacedCache::read_text(std::string_view key) const {
  const fs::path path = path_of(key);
  try {
    // A missing file gives nothing. One that can't be read throws a plain Error rather than
    // BadEntry, so `edit` fails instead of replacing it with an empty value.
    return sys::read_file_if_exists(path);
  } catch (const Error& error) {
    throw Error("unable to read {} - {}", text::quoted(path.native()), error.message());
  }
}

void NamespacedCache::write(std::string_view key, std::string_view value, std::int64_t timestamp) const {
  constexpr std::size_t kMostBytes = 32 << 20;  // all lie in memory, and remotes may invent what they say
  // Thrown outside the try below, so it keeps its type and `set_if_newer` can tell it from other
  // errors.
  if (value.size() > kMostBytes) throw TooLong("{}: more than 32 MiB can't be kept", key);
  const fs::path path = path_of(key);
  // Asked under the exclusive lock: once the answer is no, a fetch that ends late can't bring back
  // what `clear` removed.
  if (is_wanted_ && !is_wanted_()) return;
  try {
    make_directory(path.parent_path());
    sys::replace_file_atomically(path, fmt::format(R"({{"timestamp":{},"value":{}}})", timestamp, value),
                                 sys::get_api_create_options(), true);
  } catch (const Error& error) {
    throw Error("error: {}", error.message());
  }
}

std::int64_t NamespacedCache::timestamp_of(std::string_view entry) {
  json::TextReader in(entry);
  if (json::Token token = in.take(); token.kind != json::Token::object) in.refuse_type(token, "struct CacheEntry");
  std::string_view name;
  while (in.next_member(name)) {
    if (name != "timestamp") {
      in.skip();
      continue;
    }
    std::int64_t timestamp;
    schema::ValueCodec<std::int64_t>::read(in, in.take(), timestamp);
    // `write` puts the timestamp first, so the value is not even looked at. Damage behind it shows
    // when `read` parses the whole entry.
    return timestamp;
  }
  throw in.error("missing field `timestamp`");
}

bool NamespacedCache::is_young(std::int64_t timestamp, std::int64_t max_age) {
  // With a limit of 10, an entry of 990 is young at 999, as 990 > 989, but not at 1000. One from
  // the future is not young either. The first condition also keeps a negative limit from
  // overflowing the subtraction.
  return max_age > 0 && sys::is_past(timestamp) && timestamp > sys::epoch_i64() - max_age;
}

}  // namespace server

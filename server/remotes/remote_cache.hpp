// What was fetched from the remotes, kept on disk together with the time of the fetch and shared by all processes of
// the system. Entries lie in namespaces; each is a directory with a lock of its own.
#pragma once
#include <filesystem>

#include "async/shared.hpp"
#include "logging/log.hpp"
#include "schema/record.hpp"
#include "sys/lock.hpp"
#include "sys/time.hpp"
#include "zek-config/remotes.hpp"

namespace server {

template <class T>
struct CacheEntry {
  std::int64_t timestamp;  // when the value was fetched
  T value;

  static constexpr auto fields() { return schema::members<&CacheEntry::timestamp, &CacheEntry::value>; }
};

// What no remote has that tells the truth: if it were taken, everybody would fetch it anew.
struct TooLong : Error {
  using Error::Error;
};

// Every operation blocks. One that waits for the lock for more than 10 s throws, as all do where files can't be used,
// but for those that can do without.
class NamespacedCache {
 public:
  explicit NamespacedCache(std::string name, std::filesystem::path directory = "/run/quorvex-fleet-console/api-cache");

  // The same, but nothing is stored any more once `is_wanted` says no.
  NamespacedCache while_wanted(std::function<bool()> is_wanted) const;

  // Nothing where there is no entry, or none younger than `max_age` seconds.
  template <class T>
  std::optional<CacheEntry<T>> get(std::string_view key, std::optional<std::int64_t> max_age = {}) const {
    if (max_age && *max_age <= 0) return std::nullopt;
    const auto guard = lock(sys::LockKind::kShared);
    return read<T>(key, [&](std::int64_t timestamp) { return !max_age || is_young(timestamp, *max_age); });
  }

  // The same for those who can fetch the value again: what can't be read is logged and counts as missing.
  template <class T>
  std::optional<CacheEntry<T>> get_if_readable(std::string_view key, std::string_view name,
                                               std::optional<std::int64_t> max_age = {}) const {
    return unless<Error>(name, [&] { return get<T>(key, max_age); });
  }

  // Changes the value while nobody else does. One that is missing or can't be read counts as an empty T.
  template <class T, class Change>
  void edit(std::string_view key, std::string_view name, Change change) const {
    const auto guard = lock(sys::LockKind::kExclusive);
    auto entry = unless<BadEntry>(name, [&] { return read<T>(key, [](std::int64_t) { return true; }); });
    T value = entry ? std::move(entry->value) : T();
    change(value);
    write(key, schema::write_json(value, json::Writer::Order::declared), sys::epoch_i64());
  }

  template <class T>
  void set(std::string_view key, const T& value, std::int64_t timestamp) const {
    const auto guard = lock(sys::LockKind::kExclusive);
    write(key, schema::write_json(value, json::Writer::Order::declared), timestamp);
  }

  // Returns this value, or a newer one that was there. One that can't be stored is as good, and the log tells why.
  template <class T>
  T set_if_newer(std::string_view key, T value, std::int64_t timestamp) const {
    try {
      const auto guard = lock(sys::LockKind::kExclusive);
      const auto is_newer = [&](std::int64_t other) { return other > timestamp && sys::is_past(other); };
      if (auto stored = unless<BadEntry>(key, [&] { return read<T>(key, is_newer); })) return std::move(stored->value);
      write(key, schema::write_json(value, json::Writer::Order::declared), timestamp);
    } catch (const TooLong&) {
      throw;
    } catch (const Error& error) {
      logging::error("could not write {} to API cache: {}", key, error.message());
    }
    return value;
  }

  // Forgets one entry, or all.
  void erase(std::string_view key) const;
  void clear() const;

 private:
  struct BadEntry : Error {
    using Error::Error;
  };

  template <class Fault, class Read>
  static std::invoke_result_t<Read> unless(std::string_view name, Read read) {
    try {
      return read();
    } catch (const Fault& error) {
      logging::error("could not read {} from API cache: {}", name, error.message());
      return std::nullopt;
    }
  }

  // An entry with a timestamp that isn't wanted is only looked at, which is much quicker.
  template <class T>
  std::optional<CacheEntry<T>> read(std::string_view key, auto&& is_wanted) const {
    const auto text = read_text(key);
    if (!text) return std::nullopt;
    try {
      if (!is_wanted(timestamp_of(*text))) return std::nullopt;
      return schema::read_json<CacheEntry<T>>(*text);
    } catch (const Error& error) {
      throw BadEntry("serialization error: {}", error.message());
    }
  }

  sys::FileLockGuard lock(sys::LockKind kind) const;
  std::filesystem::path path_of(std::string_view key) const;
  std::optional<std::string> read_text(std::string_view key) const;
  void write(std::string_view key, std::string_view value, std::int64_t timestamp) const;
  static std::int64_t timestamp_of(std::string_view entry);
  static bool is_young(std::int64_t timestamp, std::int64_t max_age);

  std::string name_;
  std::filesystem::path directory_;
  std::function<bool()> is_wanted_;
};

inline NamespacedCache global_cache() { return NamespacedCache("global"); }

// What was fetched from a remote. Another one may get its name while a fetch is under way, so whoever stores something
// says from whom he has it.
inline NamespacedCache remote_cache(std::string_view id) { return NamespacedCache(fmt::format("remote-{}", id)); }
inline NamespacedCache remote_cache(const zek_config::Remote& remote) {
  return remote_cache(remote.id).while_wanted([remote] { return zek_config::is_still_configured(remote); });
}

namespace detail {

template <class T>
Async<T> fetch_and_store(NamespacedCache cache, std::string key, Async<T> fetch) {
  T value = co_await std::move(fetch);
  co_return co_await async::blocking(
      [cache = std::move(cache), key = std::move(key), value = std::move(value)]() mutable {
        const std::int64_t now = sys::epoch_i64();
        if constexpr (requires { value.timestamp; }) value.timestamp = now;  // some values tell it themselves
        return cache.set_if_newer(key, std::move(value), now);
      });
}

}  // namespace detail

// The entry if it is younger than `max_age` seconds, else what `fetch` gets, which is stored even when the caller has
// gone. No lock is held meanwhile. `name` tells in the log what could not be read.
template <class T>
Async<T> cached_or_fetched(NamespacedCache cache, std::string key, std::string name, std::int64_t max_age,
                           Async<T> fetch) {
  auto known = co_await async::blocking([=] { return cache.get_if_readable<T>(key, name, max_age); });
  if (known) co_return std::move(known->value);
  co_return co_await async::to_its_end(detail::fetch_and_store(std::move(cache), std::move(key), std::move(fetch)));
}

}  // namespace server

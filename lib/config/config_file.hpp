// Configuration files. All of them are read and written here: readers see a whole old or a whole new file, writers take
// turns, and nobody overwrites a change that he has not seen.
//
//   inline constexpr ConfigFile<NodeConfig> node_config{"/etc/…/node.cfg", "/etc/…/.node.lck", key_values<NodeConfig>};
//
//   auto [settings, digest] = node_config.read();
//   node_config.edit(digest, [](NodeConfig& config) { config.email_from = "root@example.com"; });
//
// All this blocks.
#pragma once
#include <optional>
#include <string>

#include "section-config/section_config.hpp"
#include "simple-config/simple_config.hpp"
#include "sys/digest.hpp"
#include "sys/lock.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"

namespace config {

// How a file's text becomes a value and back; the path is for messages.
template <class T>
struct Codec {
  T (*parse)(std::string_view path, std::string_view text);
  std::string (*write)(std::string_view path, const T& value);
};

// sections<kRemotes>: a section file as its constant describes it.
template <const auto& Config,
          class Data = section_config::SectionConfigData<typename std::decay_t<decltype(Config)>::Record>>
inline constexpr Codec<Data> sections{
    [](std::string_view path, std::string_view text) { return parse_section_config(Config, path, text); },
    [](std::string_view path, const Data& data) { return write_section_config(Config, path, data); }};

template <schema::Described T>
inline constexpr Codec<T> key_values{
    [](std::string_view path, std::string_view text) {
      try {
        return schema::from_value<T>(simple_config::parse_simple_config(schema::describe<T>::record.schema, text));
      } catch (const Error& error) {
        throw Error("parsing {} failed: {}", text::quoted(path), error.message());
      }
    },
    [](std::string_view, const T& value) {
      return simple_config::write_simple_config(schema::describe<T>::record.schema, schema::to_value(value));
    }};

// Digests are the SHA-256 of a file's text as 64 hexadecimal digits; a missing file is an empty text.
void check_digest(const std::optional<std::string>& expected, const std::string& found);

std::string read_text(const char* path, sys::Writer writer = sys::Writer::kAnybody);
sys::TemporaryFile write_text(const char* path, std::string_view text, const sys::CreateOptions& options);

template <class T>
struct ConfigFile {
  const char* path;
  const char* lock_path;
  Codec<T> codec;
  sys::CreateOptions (*preset)() = sys::get_api_create_options;
  sys::CreateOptions (*lock_preset)() = sys::get_api_rw_create_options;

  struct Content {
    T value;
    std::string digest;
  };

  std::string read_text() const {
    return config::read_text(path, preset().owner == 0 ? sys::Writer::kRoot : sys::Writer::kAnybody);
  }
  Content read() const {
    std::string text = read_text();
    return {codec.parse(path, text), sys::sha256_hex(text)};
  }

  // Changes the value under the lock, unless the file has another digest than its editor saw. When `change` throws,
  // the file stays as it is.
  void edit(const std::optional<std::string>& digest, auto&& change) const {
    sys::FileLockGuard guard = lock();
    Content content = read();
    check_digest(digest, content.digest);
    change(content.value);
    prepare(content.value).replace();
  }

  // The steps of edit(): for several files that change together (see change.hpp), and for whoever needs only the lock.
  sys::FileLockGuard lock() const {
    return sys::open_file_locked(lock_path, std::chrono::seconds(10), sys::LockKind::kExclusive, lock_preset());
  }
  sys::TemporaryFile prepare(const T& value) const {
    std::string text = codec.write(path, value);
    codec.parse(path, text);  // what can't be read back must not get into the file
    return write_text(path, text, preset());
  }
};

}  // namespace config

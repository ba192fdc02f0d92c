#include "zek-config/auto_install.hpp"

#include <mutex>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace zek_config {
namespace {

namespace fs = std::filesystem;

constexpr auto kPreparedConfigs = section_config::section_config<installer::StoredConfig>({{"prepared-config", "id"}});
constexpr auto kAnswerTokens = section_config::section_config<AnswerToken>({{"token", "id"}});

constexpr const char* kInstallations = "/var/lib/quorvex-fleet-console/automated-installations";
constexpr const char* kOlderInstallations = "/var/lib/quorvex-fleet-console/automated-installations.json";
constexpr const char* kInstallationsLock = "/var/lib/quorvex-fleet-console/.automated-installations.lock";

fs::path path_of(const Uuid& uuid) { return fs::path(kInstallations) / (uuid.text + ".json"); }

Installation parse(const fs::path& path, const std::string& text) {
  try {
    return schema::read_json<Installation>(text);
  } catch (const Error& error) {
    throw with_context(fmt::format("unable to read '{}' - {}", path.native(), error.message()));
  }
}

// A host may still have all installations in one file.
void take_in_older_file() {
  const auto text = sys::read_file_if_exists(kOlderInstallations);
  if (!text) return;
  std::vector<Installation> installations;
  try {
    installations = schema::read_json<std::vector<Installation>>(*text);
  } catch (const Error& error) {
    const fs::path broken = std::string(kOlderInstallations) + ".broken";
    logging::error("failed to parse legacy installations file, moving to '{}': {}", broken.native(), error.message());
    fs::rename(kOlderInstallations, broken);
    return;
  }
  for (const Installation& installation : installations)
    if (!fs::exists(path_of(installation.uuid))) save_installation(installation);
  fs::remove(kOlderInstallations);
}

}  // namespace

constinit const PreparedConfigsFile prepared_configs_file{
    .path = "/etc/quorvex-fleet-console/autoinst/prepared.cfg",
    .lock_path = "/etc/quorvex-fleet-console/autoinst/.prepared.lock",
    .codec = config::sections<kPreparedConfigs>};
constinit const AnswerTokensFile answer_tokens_file{.path = "/etc/quorvex-fleet-console/autoinst/tokens.cfg",
                                                    .lock_path = "/etc/quorvex-fleet-console/autoinst/.tokens.lock",
                                                    .codec = config::sections<kAnswerTokens>};

bool AnswerToken::is_active() const {
  return enabled.value_or(true) && (expire_at.value_or(0) == 0 || *expire_at > sys::epoch_i64());
}

Uuid Uuid::parse(std::string_view text) {
  std::string uuid = text::to_lower(text);
  if (uuid.size() == 32)
    for (std::size_t dash : {8, 13, 18, 23}) uuid.insert(dash, "-");
  if (!schema::uuid_pattern.matches(uuid)) throw Error("bad uuid format");
  return {std::move(uuid)};
}

sys::FileLockGuard lock_installations() {
  auto guard = sys::open_file_locked(kInstallationsLock, std::chrono::seconds(10), sys::LockKind::kExclusive,
                                     sys::get_api_rw_create_options());
  take_in_older_file();
  return guard;
}

std::vector<Installation> read_installations() {
  if (fs::exists(kOlderInstallations)) lock_installations();
  std::vector<Installation> installations;
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(kInstallations, error)) {
    if (entry.path().extension() != ".json") continue;
    const auto text = sys::read_file_if_exists(entry.path());
    if (text && !text->empty())  // it may have been removed just now, or emptied by a crash of the host
      installations.push_back(parse(entry.path(), *text));
  }
  if (error && error != std::errc::no_such_file_or_directory)
    throw Error("failed to read installations directory: {}", text::system_error(error.value()));
  std::ranges::sort(installations, {}, [](const Installation& one) { return one.uuid.text; });
  return installations;
}

std::optional<Installation> read_installation(const Uuid& uuid) {
  const fs::path path = path_of(uuid);
  const auto text = sys::read_file_if_exists(path);
  return text ? std::optional(parse(path, *text)) : std::nullopt;
}

namespace {

// What the records take on the disk. Thousands fit in; then the token whose records take most gives way with its
// oldest.
class Room {
 public:
  // No record says which token it came with, so those that are there count for the answer that they got.
  Room() {
    std::error_code none;
    for (const fs::directory_entry& entry : fs::directory_iterator(kInstallations, none)) {
      try {
        const std::string text = sys::read_file_if_exists(entry.path()).value_or("");
        const Installation installation = parse(entry.path(), text);
        count(installation, installation.answer_id.value_or(""), text.size());
      } catch (const Error&) {  // the list of installations tells of it
      }
    }
  }

  void take(const Installation& installation, const std::string& token, std::size_t bytes) {
    const std::lock_guard lock(mutex_);
    count(installation, token, bytes);
    while (bytes_ > kMostBytes) end_oldest();
  }
  void give_back(const Uuid& uuid) {
    const std::lock_guard lock(mutex_);
    forget(records_.find(uuid.text));
  }

 private:
  static constexpr std::size_t kMostBytes = 256 << 20, kBlock = 4096;

  struct Record {
    std::string token;
    std::int64_t received_at;
    std::size_t bytes = 0;
  };
  using Records = std::map<std::string, Record>;

  // A report belongs to the token that its machine came with.
  void count(const Installation& installation, const std::string& token, std::size_t size) {
    Record& record = records_.try_emplace(installation.uuid.text, token, installation.received_at).first->second;
    const std::size_t bytes = (size / kBlock + 1) * kBlock;
    bytes_ += bytes - std::exchange(record.bytes, bytes);
  }
  void forget(Records::iterator record) {
    if (record == records_.end()) return;
    bytes_ -= record->second.bytes;
    records_.erase(record);
  }
  void end_oldest() {
    std::map<std::string_view, std::size_t> sums;
    for (const auto& [_, record] : records_) sums[record.token] += record.bytes;
    const std::string_view greediest = std::ranges::max_element(sums, {}, &decltype(sums)::value_type::second)->first;
    const auto oldest = std::ranges::min_element(records_, {}, [&](const auto& each) {
      return std::pair(each.second.token != greediest, each.second.received_at);
    });
    logging::warn("the records of installations take too much room, so '{}' of '{}' is removed", oldest->first,
                  greediest);
    fs::remove(path_of({oldest->first}));
    forget(oldest);
  }

  std::mutex mutex_;
  Records records_;  // by their uuids
  std::size_t bytes_ = 0;
};

Room& room() {
  static Room all;
  return all;
}

}  // namespace

void save_installation(const Installation& installation, const std::string& token) {
  sys::create_path(kInstallations);
  const std::string text = schema::write_json(installation, json::Writer::Order::declared);
  room().take(installation, token, text.size());
  sys::write_config_file(path_of(installation.uuid), text);
}

bool remove_installation(const Uuid& uuid) {
  room().give_back(uuid);
  return fs::remove(path_of(uuid));
}

}  // namespace zek_config

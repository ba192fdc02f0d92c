#include "zek-config/auto_install.hpp"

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

// Thousands of them fit in.
static void check_room_for(const fs::path& path) {
  constexpr std::uintmax_t kMostBytes = 256 << 20;
  if (fs::exists(path)) return;
  std::uintmax_t bytes = 0;
  std::error_code vanished;
  for (const fs::directory_entry& entry : fs::directory_iterator(kInstallations))
    if (const auto size = entry.file_size(vanished); !vanished) bytes += size;
  if (bytes > kMostBytes)
    throw Error("the records of installations take {} MiB; some have to be deleted first", bytes >> 20);
}

void save_installation(const Installation& installation) {
  sys::create_path(kInstallations);
  const fs::path path = path_of(installation.uuid);
  check_room_for(path);
  sys::write_config_file(path, schema::write_json(installation, json::Writer::Order::declared));
}

bool remove_installation(const Uuid& uuid) { return fs::remove(path_of(uuid)); }

}  // namespace zek_config

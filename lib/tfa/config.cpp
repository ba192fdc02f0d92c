#include "tfa/config.hpp"

#include <filesystem>

#include "sys/time.hpp"

namespace tfa {
namespace {

// An empty file in place of a missing one is damage: everybody could log in with his password alone.
TfaConfig parse(std::string_view path, std::string_view text) {
  if (text.empty() && !std::filesystem::exists(path)) return {};
  auto config = schema::read_secret_json<TfaConfig>(path, text);
  for (auto& [_, user] : config.users)
    if (user.tfa_locked_until && *user.tfa_locked_until < sys::epoch_i64()) user.tfa_locked_until.reset();
  return config;
}

std::string write(std::string_view, const TfaConfig& config) {
  return schema::write_json(config, json::Writer::Order::declared);
}

}  // namespace

constinit const config::ConfigFile<TfaConfig> tfa_config{.path = "/etc/quorvex-fleet-console/auth/tfa.json",
                                                         .lock_path = "/etc/quorvex-fleet-console/auth/.tfa.json.lock",
                                                         .codec = {parse, write},
                                                         .preset = sys::get_priv_create_options};

}  // namespace tfa

#include "openid/login_state.hpp"

#include <algorithm>
#include <filesystem>

#include "config/config_file.hpp"
#include "schema/formats.hpp"
#include "sys/random.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace openid {
namespace {

constexpr std::int64_t kAge = 600;  // seconds
constexpr std::size_t kMost = 100;

using States = std::vector<PrivateAuthState>;

States read_valid(std::string_view path, std::string_view text) {
  if (text.empty()) return {};
  try {
    States states = schema::read_json<States>(text);
    std::erase_if(states, [now = sys::epoch_i64()](const auto& state) { return state.ctime + kAge < now; });
    return states;
  } catch (const std::exception&) {
    throw with_context(fmt::format("unable to parse json from {}", text::quoted(path)));
  }
}

std::string write(std::string_view, const States& states) { return json::to_indented_text(schema::to_value(states)); }

std::string path_of(const std::string& directory, const std::string& realm) {
  return fmt::format("{}/quorvex-openid-auth-state-{}", directory, realm);
}

void edit_states(const std::string& directory, const std::string& realm, auto change) {
  const std::string path = path_of(directory, realm), lock_path = path + ".lck";
  const config::ConfigFile<States> file{.path = path.c_str(),
                                        .lock_path = lock_path.c_str(),
                                        .codec = {read_valid, write},
                                        .preset = sys::get_priv_create_options,
                                        .lock_preset = sys::get_priv_create_options};
  file.edit({}, change);
}

std::string random_text(std::size_t bytes) { return text::to_base64_url(sys::random_byte_vec(bytes)); }

}  // namespace

PrivateAuthState new_private_auth_state() {
  return {.csrf_token = random_text(16),
          .nonce = random_text(16),
          .pkce_verifier = random_text(32),
          .ctime = sys::epoch_i64()};
}

std::string public_state_text(const PrivateAuthState& state, const std::string& realm) {
  return schema::write_json(PublicAuthState{state.csrf_token, realm}, json::Writer::Order::declared);
}

// Its realm becomes part of a file's name.
PublicAuthState parse_public_state(std::string_view text) {
  auto state = schema::read_json<PublicAuthState>(text);
  if (!schema::identifier_pattern.matches(state.realm)) throw Error("no openid auth state found (possible timeout)");
  return state;
}

void save_login_state(const std::string& directory, const std::string& realm, const PrivateAuthState& state) {
  edit_states(directory, realm, [&](States& states) {
    if (states.size() > kMost) throw Error("too many pending openid auth request for realm {}", realm);
    states.push_back(state);
  });
}

// Anybody may name any realm here, so nothing is created for one that nobody has ever logged in to.
PrivateAuthState take_login_state(const std::string& directory, const PublicAuthState& state) {
  if (const std::string path = path_of(directory, state.realm); !std::filesystem::exists(path))
    throw Error("unable to read json {} - {}", text::quoted(path), text::system_error(ENOENT));
  PrivateAuthState taken;
  edit_states(directory, state.realm, [&](States& states) {
    const auto found = std::ranges::find(states, state.csrf_token, &PrivateAuthState::csrf_token);
    if (found == states.end()) throw Error("no openid auth state found (possible timeout)");
    taken = std::move(*found);
    states.erase(found);
  });
  return taken;
}

}  // namespace openid

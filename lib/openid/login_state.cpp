/*
 * Makes and checks the state that a browser carries through a login, and refuses its second use. A
 * new state holds its time, a random part and a signature; nonce and verifier are derived from it
 * and the secret, so a check can compute them again instead of looking them up. Used states are
 * kept in one file per realm. The order is check_login_state, then begin_exchange, whose handle is
 * held during the exchange, then use_login_state before that handle is released.
 */
#include "openid/login_state.hpp"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <set>

#include "config/config_file.hpp"
#include "sys/password.hpp"
#include "sys/random.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/quote.hpp"

namespace openid {
namespace {

struct UsedState {
  std::string csrf_token;
  std::int64_t ctime;  // when it was used

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() { return schema::members<&UsedState::csrf_token, &UsedState::ctime>; }
};
using UsedStates = std::vector<UsedState>;

// Empty text means that no state was used yet. Old entries can go: a state is used no earlier than
// it was made, so once its entry is over 600 seconds old, the state itself has expired.
UsedStates read_recent(std::string_view path, std::string_view text) {
  if (text.empty()) return {};
  try {
    auto states = schema::read_json<UsedStates>(text);
    std::erase_if(states, [now = sys::epoch_i64()](const auto& state) { return state.ctime + kStateAge < now; });
    return states;
  } catch (const std::exception&) {
    throw with_context(fmt::format("unable to parse json from {}", text::quoted(path)));
  }
}

std::string write(std::string_view, const UsedStates& states) {
  return json::to_indented_text(schema::to_value(states));
}

// One secret serves several purposes; what is derived for one says nothing about the others.
std::string derive(const keys::Key& secret, std::string_view purpose, const PublicAuthState& state) {
  // The purpose keeps the results apart, and the realm is signed too, so a state made for one
  // realm fails in another.
  return text::to_base64_url(secret.sign(fmt::format("openid {}\n{}\n{}", purpose, state.realm, state.csrf_token)));
}

LoginState complete(const keys::Key& secret, const PublicAuthState& state) {
  return {.text = schema::write_json(state, json::Writer::Order::declared),
          .nonce = derive(secret, "nonce", state),
          .pkce_verifier = derive(secret, "verifier", state)};
}

Error not_found() { return Error("no openid auth state found (possible timeout)"); }

// The realm enters the file name as it stands, so the state should have passed check_login_state
// before.
std::string path_of_used(const std::string& directory, const PublicAuthState& state) {
  return fmt::format("{}/quorvex-openid-auth-state-{}", directory, state.realm);
}

void check_unused(const UsedStates& states, const PublicAuthState& state) {
  if (std::ranges::find(states, state.csrf_token, &UsedState::csrf_token) != states.end()) throw not_found();
}

}  // namespace

// The token is "TIME.RANDOM.SIGNATURE".
LoginState new_login_state(const keys::Key& secret, const std::string& realm) {
  // The time is in hexadecimal: 1700000000 is written as "6553F100". The signature added next
  // covers the time, the random part and the realm.
  PublicAuthState state{fmt::format("{:X}.{}", sys::epoch_i64(), text::to_base64_url(sys::random_bytes(16))), realm};
  state.csrf_token += "." + derive(secret, "state", state);
  return complete(secret, state);
}

LoginState check_login_state(const keys::Key& secret, const PublicAuthState& state) {
  // The signature follows the last dot; what stands before it is exactly what new_login_state
  // signed.
  const std::size_t end = state.csrf_token.rfind('.');
  if (end == state.csrf_token.npos) throw not_found();
  const PublicAuthState unsigned_state{state.csrf_token.substr(0, end), state.realm};
  if (!sys::equal_secrets(state.csrf_token.substr(end + 1), derive(secret, "state", unsigned_state))) throw not_found();
  std::int64_t time = 0;
  // Reading stops at the first dot. The result needs no check, because the signature has shown
  // that the text was written here.
  std::from_chars(state.csrf_token.data(), state.csrf_token.data() + end, time, 16);
  if (time + kStateAge < sys::epoch_i64()) throw not_found();
  return complete(secret, state);
}

std::shared_ptr<const void> begin_exchange(const std::string& directory, const PublicAuthState& state) {
  static std::mutex mutex;
  static auto& under_way = *new std::set<std::string>;
  {
    std::lock_guard lock(mutex);
    if (!under_way.insert(state.csrf_token).second) throw not_found();
  }
  // The pointer is null, yet the deleter still runs when the last copy goes, and also if the check
  // below throws. Testing the handle for null therefore says nothing.
  std::shared_ptr<const void> exchange(nullptr, [token = state.csrf_token](const void*) {
    std::lock_guard lock(mutex);
    under_way.erase(token);
  });
  const std::string path = path_of_used(directory, state);
  // Read after the token was entered in the set: an exchange that ended just before has already
  // left its mark in the file.
  check_unused(read_recent(path, config::read_text(path.c_str(), sys::Writer::kRoot)), state);
  return exchange;
}

void use_login_state(const std::string& directory, const PublicAuthState& state) {
  const std::string path = path_of_used(directory, state);
  const std::string lock_path = path + ".lck";
  const config::ConfigFile<UsedStates> file{.path = path.c_str(),
                                            .lock_path = lock_path.c_str(),
                                            .codec = {read_recent, write},
                                            .preset = sys::get_priv_create_options,
                                            .lock_preset = sys::get_priv_create_options};
  file.edit({}, [&](UsedStates& states) {
    // Checked again within the edit, as another process may have passed begin_exchange with the
    // same state.
    check_unused(states, state);
    states.push_back({state.csrf_token, sys::epoch_i64()});
  });
}

}  // namespace openid

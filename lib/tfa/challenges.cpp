#include "tfa/challenges.hpp"

#include <filesystem>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"

namespace tfa {

static constexpr const char* kDirectory = "/run/quorvex-fleet-console/tfa/challenges";

static std::filesystem::path path_of(const std::string& user) { return fmt::format("{}/{}", kDirectory, user); }

TfaUserChallenges TfaUserChallenges::parse(std::string_view text) {
  auto all = schema::read_json<TfaUserChallenges>(text);
  const std::int64_t oldest = sys::epoch_i64() - kChallengeSeconds;
  auto drop_old = [&](auto&... lists) {
    (std::erase_if(lists, [&](const auto& entry) { return entry.created < oldest; }), ...);
  };
  drop_old(all.u2f_registrations, all.u2f_auths, all.webauthn_registrations, all.webauthn_auths);
  return all;
}

std::string TfaUserChallenges::to_text() const { return schema::write_json(*this, json::Writer::Order::declared); }

void edit_challenges(const std::string& user, const std::function<void(TfaUserChallenges&)>& change) {
  const sys::CreateOptions only_owner{.mode = 0600};
  sys::create_path(kDirectory, only_owner, only_owner);
  const std::string text = sys::read_file_if_exists(path_of(user)).value_or("");
  TfaUserChallenges challenges;
  try {
    if (!text.empty()) challenges = TfaUserChallenges::parse(text);
  } catch (const Error& error) {
    logging::error("failed to parse challenge data for user {}: {}", user, error.message());
  }
  change(challenges);
  if (const std::string fresh = challenges.to_text(); fresh != text)
    sys::replace_file_atomically(path_of(user), fresh, only_owner, false);
}

void remove_challenges(const std::string& user) { std::filesystem::remove(path_of(user)); }

}  // namespace tfa

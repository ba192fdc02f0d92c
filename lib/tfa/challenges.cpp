/*
 * Keeps each user's open challenges as JSON in a file of his own, with a map in memory standing in
 * for files that couldn't be written. edit_challenges reads the text, lets the caller change the
 * parsed lists and writes the result back. The mutex guards each read or write by itself, not the
 * whole edit, so two edits for one user need the lock of tfa.json to keep them apart.
 */
#include "tfa/challenges.hpp"

#include <filesystem>
#include <map>
#include <mutex>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"

namespace tfa {

static constexpr const char* kDirectory = "/run/quorvex-fleet-console/tfa/challenges";

static std::filesystem::path path_of(const std::string& user) { return fmt::format("{}/{}", kDirectory, user); }

TfaUserChallenges TfaUserChallenges::parse(std::string_view text) {
  auto all = schema::read_json<TfaUserChallenges>(text);
  // An entry made exactly 120 seconds ago still counts; one made 121 seconds ago goes.
  const std::int64_t oldest = sys::epoch_i64() - kChallengeSeconds;
  auto drop_old = [&](auto&... lists) {
    (std::erase_if(lists, [&](const auto& entry) { return entry.created < oldest; }), ...);
  };
  drop_old(all.u2f_registrations, all.u2f_auths, all.webauthn_registrations, all.webauthn_auths);
  return all;
}

std::string TfaUserChallenges::to_text() const { return schema::write_json(*this, json::Writer::Order::declared); }

// What couldn't be written, by user. While this process lives, it stands for the files: no challenge serves twice and
// no wrong answer is forgotten because a disk is full.
static std::map<std::string, std::string> unwritten;
static std::mutex unwritten_mutex;

static std::string read(const std::string& user) {
  std::lock_guard lock(unwritten_mutex);
  // The map comes first: the file left from before a failed write could bring back challenges
  // already taken.
  if (const auto found = unwritten.find(user); found != unwritten.end()) return found->second;
  return sys::read_file_if_exists(path_of(user)).value_or("");
}

static void write(const std::string& user, const std::string& text) {
  std::lock_guard lock(unwritten_mutex);
  try {
    const sys::CreateOptions only_owner{.mode = 0600};
    sys::create_path(kDirectory, only_owner, only_owner);
    sys::replace_file_atomically(path_of(user), text, only_owner, false);
    // Only after the file is replaced: read prefers the map and would go on returning the older
    // text.
    unwritten.erase(user);
  } catch (const std::exception&) {
    logging::error("unable to write challenge data for user {}: {}", user, chain(std::current_exception()));
    unwritten[user] = text;
  }
}

void edit_challenges(const std::string& user, const std::function<void(TfaUserChallenges&)>& change) {
  std::string text;
  TfaUserChallenges challenges;
  try {
    text = read(user);
    // If the text can't be parsed, the challenges stay empty and the change works on that.
    if (!text.empty()) challenges = TfaUserChallenges::parse(text);
  } catch (const Error& error) {
    logging::error("failed to parse challenge data for user {}: {}", user, error.message());
  }
  change(challenges);
  // Entries dropped as too old make the text differ too, so it can be written even if the change
  // did nothing.
  if (const std::string fresh = challenges.to_text(); fresh != text) write(user, fresh);
}

void remove_challenges(const std::string& user) {
  std::lock_guard lock(unwritten_mutex);
  unwritten.erase(user);
  std::filesystem::remove(path_of(user));
}

}  // namespace tfa

#include "access-control/sessions.hpp"

#include "access-control/users.hpp"
#include "config/cached_file.hpp"
#include "logging/log.hpp"
#include "sys/random.hpp"

namespace access_control {
namespace {

// By user. That of the file itself, "", serves all who have none of their own: where the file is lost, and with it who
// was locked out, everybody has to log in again.
using Salts = std::map<std::string, std::string>;
constexpr const char* kOfFile = "";

// Damage here ends sessions, and keeps nobody from a new one.
Salts parse(std::string_view path, std::string_view text) {
  try {
    return text.empty() ? Salts() : schema::read_json<Salts>(text);
  } catch (const Error& error) {
    logging::error("ignoring '{}': {}", path, error.message());
    return {};
  }
}

std::string write(std::string_view, const Salts& salts) { return schema::write_json(salts); }

constexpr config::ConfigFile<Salts> kFile{.path = "/etc/quorvex-fleet-console/access/sessions.json",
                                          .lock_path = "/etc/quorvex-fleet-console/access/.user.lck",
                                          .codec = {parse, write},
                                          .preset = sys::get_priv_api_readable_create_options};

Salts read() {
  try {
    return kFile.read().value;
  } catch (const Error& error) {  // it is no text, perhaps
    if (error.status() == 503) throw;
    logging::error("ignoring the salts of sessions: {}", error.message());
    return {};
  }
}

// Only root can make the file anew. Until he does, no session holds.
Salts read_or_make() {
  Salts salts = read();
  if (salts.contains(kOfFile) || geteuid() != 0) return salts;
  const auto lock = kFile.lock();
  salts = read();
  if (salts.emplace(kOfFile, sys::random_uuid()).second) kFile.prepare(salts).replace();
  return salts;
}

}  // namespace

SessionSalt session_salt(const identity::Userid& user) {
  static config::CachedFile<Salts> cache;
  const auto salts = cache.get(kFile.path, read_or_make);
  auto found = salts->find(user.to_string());
  if (found == salts->end()) found = salts->find(kOfFile);
  return found == salts->end() ? SessionSalt() : found->second;
}

void end_sessions(config::Change& change, std::span<const identity::Userid> users) {
  if (users.empty()) return;
  Salts& salts = change.edit(kFile);
  std::erase_if(salts, [known = cached_user_config()](const auto& each) {
    return each.first != kOfFile && !known->find(each.first);
  });
  for (const identity::Userid& user : users) salts[user.to_string()] = sys::random_uuid();
}

void check_session_salt(const identity::Userid& user, const SessionSalt& salt) {
  if (session_salt(user) != salt) throw Error("the account of '{}' was changed by somebody else", user.to_string());
}

}  // namespace access_control

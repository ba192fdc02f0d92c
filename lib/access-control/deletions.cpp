#include "access-control/deletions.hpp"

#include <ranges>

#include "access-control/secret_store.hpp"
#include "config/cached_file.hpp"
#include "logging/log.hpp"
#include "sys/time.hpp"

namespace access_control {
namespace {

using Deletions = std::map<std::string, std::int64_t>;  // by user, in seconds since 1970

constexpr std::int64_t kTicketAge = 7200;  // seconds after which none is accepted, whoever it is of
constexpr std::int64_t kAhead = 300;       // how much a ticket's time may be ahead of the clock

// Damage here locks out nobody.
Deletions parse(std::string_view path, std::string_view text) {
  try {
    return text.empty() ? Deletions() : schema::read_json<Deletions>(text);
  } catch (const Error& error) {
    logging::error("ignoring '{}': {}", path, error.message());
    return {};
  }
}

std::string write(std::string_view, const Deletions& deletions) { return schema::write_json(deletions); }

constexpr config::ConfigFile<Deletions> kFile{.path = "/etc/quorvex-fleet-console/access/deleted-users.json",
                                              .lock_path = "/etc/quorvex-fleet-console/access/.user.lck",
                                              .codec = {parse, write},
                                              .preset = sys::get_priv_api_readable_create_options};

std::optional<std::int64_t> last_deletion(const identity::Userid& user) {
  static config::CachedFile<Deletions> cache;
  const auto deletions = cache.get(kFile.path, [] { return kFile.read().value; });
  const auto found = deletions->find(user.to_string());
  // With one from the future nobody could log in; it tells only that the clock was set back.
  if (found == deletions->end() || found->second > sys::epoch_i64() + kAhead) return std::nullopt;
  return found->second;
}

}  // namespace

void forget_accounts(config::Change& change, std::span<const identity::Authid> removed) {
  for (const auto& token : removed | std::views::filter(&identity::Authid::is_token))
    token_secrets().remove(change, token.to_string());
  auto users = removed | std::views::filter(std::not_fn(&identity::Authid::is_token));
  if (users.empty()) return;
  const std::int64_t now = sys::epoch_i64();
  Deletions& deletions = change.edit(kFile);
  std::erase_if(deletions,
                [&](const auto& each) { return each.second < now - kTicketAge || each.second > now + kAhead; });
  for (const auto& user : users) {
    std::int64_t& last = deletions[user.to_string()];
    last = std::max(now, last + 1);  // tickets made since the one before may be a second ahead
  }
}

std::int64_t time_after_deletion(const identity::Userid& user) {
  return std::max(sys::epoch_i64(), last_deletion(user).value_or(0) + 1);
}

void check_not_deleted_since(const identity::Userid& user, std::int64_t time) {
  if (time <= last_deletion(user).value_or(0)) throw Error("a user of this name was deleted since then");
}

}  // namespace access_control

/*
 * Reads and writes users and tokens as two kinds of sections in one file, and checks what is about
 * to be added to it. Both user_config and the cached copy go through parse(), so the entry it adds
 * for root is there for readers of either.
 */
#include "access-control/users.hpp"

#include "config/cached_file.hpp"
#include "schema/verify.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace access_control {
namespace {

constexpr auto kSections =
    section_config::section_config<std::variant<User, ApiToken>>({{"user", "userid"}, {"token", "tokenid"}});

UserConfig parse(std::string_view path, std::string_view text) {
  UserConfig users = parse_section_config(kSections, path, text);
  const identity::Userid& root = identity::root_userid();
  // Added in memory; the file gets it when this data is next written.
  if (!users.find(root.to_string())) users.insert(root.to_string(), User{.userid = root, .comment = "Superuser"});
  return users;
}

std::string write(std::string_view path, const UserConfig& users) {
  return write_section_config(kSections, path, users);
}

}  // namespace

constinit const config::ConfigFile<UserConfig> user_config{.path = "/etc/quorvex-fleet-console/access/user.cfg",
                                                           .lock_path = "/etc/quorvex-fleet-console/access/.user.lck",
                                                           .codec = {parse, write},
                                                           .preset = sys::get_priv_api_readable_create_options};

std::shared_ptr<const UserConfig> cached_user_config() {
  static config::CachedFile<UserConfig> cache;
  return cache.get(user_config.path, [] { return user_config.read().value; });
}

void check_new_user(const identity::Userid& id) {
  schema::check_string_constraints(identity::kUserId, id.to_string());
  const std::string& name = id.to_string();
  if (name.starts_with('.')) throw Error::http(400, "the user name '{}' begins with a dot", name);
  // A name that trimming would change is refused too, such as "joe" with a blank in front. The
  // message puts it on one line because it may hold line breaks.
  if (text::has_control_character(name) || text::trim(name) != name)
    throw Error::http(400, "the user name '{}' can't be stored", text::on_one_line(name));
}

void refuse_crowd(const UserConfig& users, std::string_view realm) {
  constexpr std::ptrdiff_t kMost = 50'000;
  const auto is_there = [&](const auto& section) {
    const auto* user = std::get_if<User>(&section.record);
    return user && user->userid.realm() == realm;
  };
  // Tokens don't count, and the limit itself is allowed: 50'000 users of the realm pass, 50'001
  // throw.
  if (std::ranges::count_if(users, is_there) > kMost)
    throw Error("the realm '{}' would have more than {} users", realm, kMost);
}

std::map<identity::Userid, std::vector<ApiToken>> tokens_by_owner(const UserConfig& users) {
  std::map<identity::Userid, std::vector<ApiToken>> tokens;
  // A token section whose id names no token is skipped. An owner without tokens gets no entry, so
  // callers can't count on finding one.
  for (const auto& [id, record] : users)
    if (const auto* token = std::get_if<ApiToken>(&record); token && token->tokenid.is_token())
      tokens[token->tokenid.user].push_back(*token);
  return tokens;
}

}  // namespace access_control

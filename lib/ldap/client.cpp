#include "ldap/client.hpp"

#include "text/base64.hpp"

namespace ldap_client {
namespace {

LdapConnectionSettings shared_settings(const zek::AnyLdapRealm& realm) {
  LdapConnectionSettings settings{.servers = {realm.server1},
                                  .port = realm.port,
                                  .mode = realm.mode.value_or(LdapConnectionType::ldap),
                                  .verify = realm.verify.value_or(false),
                                  .capath = realm.capath,
                                  .bind_dn = realm.bind_dn};
  if (realm.server2) settings.servers.push_back(*realm.server2);
  return settings;
}

// One question to the servers of a realm, whatever it takes. All its connections share one deadline.
class Question {
 public:
  explicit Question(const LdapConnectionSettings& settings, std::stop_token asked = {})
      : settings_(settings), deadline_(Transport::Clock::now() + settings.time_limit), asked_(std::move(asked)) {}

  // What `ask` learns from the first server that answers. When none does, it is the last one's failure that counts.
  auto ask(auto ask) {
    const std::size_t count = settings_.servers.size();
    const bool knows_first = std::exchange(has_asked_, true);  // it has answered the question before this one
    for (std::size_t tried = 1;; ++tried, server_ = (server_ + 1) % count) {
      const bool is_last = tried == count;
      // One that is known may be waiting for its user, but half of the time is left for the others.
      const auto now = Transport::Clock::now();
      const auto first_answer = is_last ? deadline_ : knows_first && tried == 1 ? now + (deadline_ - now) / 2 : now;
      std::optional<Connection> connection;
      try {
        return ask(connection.emplace(settings_, settings_.servers[server_], deadline_, asked_, first_answer));
      } catch (const std::exception&) {
        if (is_last || (connection && connection->has_answered())) throw;
      }
    }
  }

 private:
  const LdapConnectionSettings& settings_;
  const Transport::Clock::time_point deadline_;
  const std::stop_token asked_;
  std::size_t server_ = 0;  // the one that answered last
  bool has_asked_ = false;
};

// As the account that the realm has for searches, if it has one.
void bind_for_search(Connection& connection, const LdapConnectionSettings& settings) {
  if (!settings.bind_dn) return;
  if (!settings.bind_password) throw Error("Missing bind password for {}", *settings.bind_dn);
  try {
    connection.bind(*settings.bind_dn, *settings.bind_password);
  } catch (const Refusal&) {
    throw with_context("LDAP bind failed, bind_dn or password could be incorrect");
  }
}

// What would mean something in a filter is written as its hexadecimal code.
std::string escape_value(std::string_view value) {
  std::string out;
  for (const char c : value) {
    if (std::string_view("*()\\\0", 5).contains(c))
      out += "\\" + text::to_hex({&c, 1});
    else
      out += c;
  }
  return out;
}

std::string find_user_dn(Connection& connection, const LdapConnectionSettings& settings, const std::string& user) {
  bind_for_search(connection, settings);
  const auto found = connection.search({.base = settings.base_dn,
                                        .filter = fmt::format("(&({}={}))", settings.user_attr, escape_value(user)),
                                        .attributes = {"dn"}});
  if (found.size() > 1) throw Error("found multiple users with attribute `{}={}`", settings.user_attr, user);
  if (found.empty()) throw Error("user not found");
  return found.front().dn;
}

std::string any_of(const std::vector<std::string>& conditions) {
  return fmt::format("(|{})", fmt::join(conditions, ""));
}

}  // namespace

LdapConnectionSettings connection_settings(const zek::LdapRealmConfig& realm) {
  LdapConnectionSettings settings = shared_settings(realm);
  settings.base_dn = realm.base_dn;
  settings.user_attr = realm.user_attr;
  return settings;
}

LdapConnectionSettings connection_settings(const zek::AdRealmConfig& realm) {
  LdapConnectionSettings settings = shared_settings(realm);
  settings.base_dn = realm.base_dn.value_or("");
  settings.user_attr = "sAMAccountName";
  return settings;
}

void check_connection(const LdapConnectionSettings& settings) {
  Question(settings).ask([&](Connection& connection) {
    bind_for_search(connection, settings);
    try {
      connection.search({.base = settings.base_dn, .whole_subtree = false, .attributes = {"*"}});
    } catch (const Refusal&) {
      throw with_context("Could not search LDAP realm, base_dn could be incorrect");
    }
  });
}

std::string discover_base_dn(const LdapConnectionSettings& settings) {
  static const std::string kAttribute = "defaultNamingContext";
  std::vector<LdapEntry> found;
  const std::vector<std::string>* contexts = nullptr;
  try {
    found = Question(settings).ask(
        [](Connection& connection) { return connection.search({.whole_subtree = false, .attributes = {kAttribute}}); });
    if (found.size() > 1) throw Error("found multiple root DSEs with attribute '{}'", kAttribute);
    if (!found.empty()) contexts = found.front().values_of(kAttribute);
    if (!contexts) throw Error("failed to retrieve root DSE attribute '{}'", kAttribute);
  } catch (const std::exception& error) {
    throw Error("failed to determine base_dn: {}", error.what());
  }
  if (contexts->empty()) throw Error("server did not provide `{}`", kAttribute);
  return contexts->front();
}

// Servers take an empty password for an anonymous caller and let him in.
void authenticate_user(const LdapConnectionSettings& settings, const std::string& user, const Secret& password) {
  if (password.reveal().empty()) throw Error("the password is empty");
  Question question(settings);
  const std::string dn = question.ask([&](Connection& server) { return find_user_dn(server, settings, user); });
  question.ask([&](Connection& server) { server.bind(dn, password); });
}

std::string build_entry_search_filter(const UserSearch& search) {
  std::vector<std::string> attributes, classes;
  for (const auto& name : search.attributes) attributes.push_back(fmt::format("({}=*)", name));
  for (const auto& name : search.user_classes) classes.push_back(fmt::format("(objectclass={})", name));
  std::string filter = search.filter.value_or("");
  if (!filter.empty() && !filter.starts_with('(') && !filter.ends_with(')')) filter = "(" + filter + ")";
  return fmt::format("(&{}{}{})", filter, any_of(attributes), any_of(classes));
}

std::vector<LdapEntry> search_entries(const LdapConnectionSettings& settings, const UserSearch& search,
                                      std::stop_token asked) {
  return Question(settings, std::move(asked)).ask([&](Connection& connection) {
    bind_for_search(connection, settings);
    return connection.search({.base = settings.base_dn,
                              .filter = build_entry_search_filter(search),
                              .attributes = search.attributes,
                              .most_bytes = 64 << 20});
  });
}

}  // namespace ldap_client

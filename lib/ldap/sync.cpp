/*
 * Brings the users of one realm in line with the entries that an LDAP search has found.
 * build_sync_job() combines the realm's settings with the options of a request, and
 * execute_sync_job() applies the entries to users and permissions within one config::Change, which
 * it commits unless this is a dry run. In between, run_user_sync() matches each entry to an
 * account, creates or updates it, and removes the accounts that nobody stood for if the job says
 * so. It works in place and may throw halfway, so its caller must drop the edited configuration
 * then.
 */
#include "ldap/sync.hpp"

#include <set>

#include "auth-api/credentials.hpp"
#include "logging/log.hpp"
#include "schema/verify.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace ldap_client {
namespace {

using access_control::acl_config;
using access_control::AclTree;
using access_control::User;
using access_control::user_config;
using access_control::UserConfig;
using identity::Authid;
using identity::Userid;
using zek::RemoveVanished;

// Null text gives no value, so callers can tell a setting that is absent from one that is there.
template <class T>
std::optional<schema::PropertyString<T>> parse(const std::optional<std::string>& text) {
  if (!text) return {};
  return schema::from_value<schema::PropertyString<T>>(JsonValue(*text));
}

bool removes(const UserSyncJob& job, RemoveVanished what) {
  return std::ranges::find(job.remove_vanished, what) != job.remove_vanished.end();
}

// The accounts that the realm has here. To LDAP servers "Ann" and "ann" are one.
class Accounts {
 public:
  // Keeps a reference, so lookups see users that are inserted later. Their spelling isn't noticed
  // by itself, though: add() must follow each insertion.
  Accounts(const UserConfig& users, std::string_view realm) : users_(users) {
    for (const auto& [_, record] : users)
      if (const auto* user = std::get_if<User>(&record); user && user->userid.realm() == realm) add(user->userid);
  }

  // Null for somebody new.
  const User* find(const std::string& id) const {
    // The exact spelling goes first. If both "Ann" and "ann" are stored, each is still found under
    // its own name.
    if (const User* same = users_.find<User>(id)) return same;
    const auto other = spellings_.find(text::to_lower_unicode(id));
    return other == spellings_.end() ? nullptr : users_.find<User>(other->second);
  }
  // emplace() keeps the first spelling where two differ only in case.
  void add(const Userid& id) { spellings_.emplace(text::to_lower_unicode(id.to_string()), id.to_string()); }

 private:
  const UserConfig& users_;
  std::map<std::string, std::string> spellings_;
};

// What the server says about one property of a user, if it may be used.
std::optional<std::string> sync_user_attribute(const LdapEntry& entry, const Userid& user, std::string_view name,
                                               const std::optional<std::string>& attribute,
                                               const schema::StringSchema& limits) {
  // An attribute that isn't configured, is missing or has no values gives nothing. Of several
  // values only the first counts.
  const auto* values = attribute ? entry.values_of(*attribute) : nullptr;
  if (!values || values->empty()) return {};
  std::string value(text::trim(values->front()));
  try {
    schema::check_string_constraints(limits, value);
    return value;
  } catch (const Error& error) {
    // One bad value costs only this property, not the user. To make_user() it then looks the same
    // as a missing one.
    logging::warn("{}: ignoring attribute `{}`: {}", user.to_string(), name, error.message());
    return {};
  }
}

// People keep what was set for them here, above all whether they may log in.
User make_user(const UserSyncJob& job, const LdapEntry& entry, const Userid& id, const User* stored) {
  User user{.userid = id, .enable = job.enable_new, .expire = 0};
  if (stored) {
    // Copies everything, so the comment and other local properties survive. Enable and expire are
    // then written out even where they were unset, which alone makes the first synchronisation
    // count as an update.
    user = *stored;
    user.enable = stored->enable.value_or(true);
    user.expire = stored->expire.value_or(0);
  }
  const auto update = [&](std::optional<std::string> User::* property, std::string_view name,
                          const std::optional<std::string>& attribute, const schema::StringSchema& limits) {
    auto value = sync_user_attribute(entry, id, name, attribute, limits);
    // A value from the server replaces the stored one. Without one the stored value stays, unless
    // "properties" is to be removed: then the empty optional clears it.
    if (value || removes(job, RemoveVanished::properties)) user.*property = std::move(value);
  };
  update(&User::firstname, "firstname", job.attributes.firstname, User::kName);
  update(&User::lastname, "lastname", job.attributes.lastname, User::kName);
  update(&User::email, "email", job.attributes.email, User::kAddress);
  return user;
}

// Returns whose entry it is.
Userid bring_in(const UserSyncJob& job, const LdapEntry& entry, const std::string& name, Accounts& accounts,
                UserConfig& users) {
  Userid id = Userid::parse(fmt::format("{}@{}", name, job.realm));
  const User* stored = accounts.find(id.to_string());
  // The stored spelling wins: "Ann" from the server becomes ann@corp, to which the permissions
  // refer. Only a name that is new here has to pass the check for new users.
  if (stored)
    id = stored->userid;
  else
    access_control::check_new_user(id);
  User user = make_user(job, entry, id, stored);
  if (!stored)
    logging::info("creating user {}", id.to_string());
  else if (user != *stored)
    logging::info("updating user {}", id.to_string());
  // Comes after the comparison and the log, since `stored` points into `users` and may not survive
  // the insertion.
  users.insert(id.to_string(), std::move(user));
  // A later "ANN" in the same answer then finds this account instead of creating a second one.
  accounts.add(id);
  return id;
}

// Our account at the server may not read every name. Often it stands in the distinguished name, too, and then its owner
// hasn't vanished.
void find_in_dn(const LdapEntry& entry, std::string_view realm, const Accounts& accounts, std::set<Userid>& present) {
  // Each part is tried as a name, whatever its type, so "ou=hidden" looks for hidden@corp. A
  // chance match can only keep an account, as none is created here.
  for (const std::string& value : entry.values_in_dn())
    if (const User* user = accounts.find(fmt::format("{}@{}", value, realm))) present.insert(user->userid);
}

// Copies what stays into a new configuration, so nothing is erased while it is being walked
// through. `present` must hold the stored spellings, because it is searched exactly.
void remove_vanished_users(const UserSyncJob& job, const std::set<Userid>& present, UserConfig& users, AclTree& acl) {
  UserConfig kept;
  const auto has_vanished = [&](const Userid& user) { return user.realm() == job.realm && !present.contains(user); };
  for (const auto& [id, record] : users) {
    const auto* user = std::get_if<User>(&record);
    // A record that is no user is taken for a token, which goes or stays with its owner. It has
    // permissions of its own, so these are deleted under its own id.
    const Authid who = user ? Authid{user->userid, {}} : std::get<access_control::ApiToken>(record).tokenid;
    if (!has_vanished(who.user)) {
      kept.insert(id, record);
      continue;
    }
    if (user) logging::info("deleting user {}", id);
    if (removes(job, RemoveVanished::acl)) acl.delete_authid(who);
  }
  users = std::move(kept);
}

}  // namespace

UserSyncJob build_sync_job(const zek::AnyLdapRealm& realm, LdapConnectionSettings connection,
                           const SyncRequestOptions& options) {
  // Asking for objectClass also brings entries whose user attribute is missing or unreadable.
  // run_user_sync() needs those to look for known users in their distinguished names.
  UserSyncJob job{.realm = realm.realm,
                  .search = {.attributes = {connection.user_attr, "objectClass"},  // which all have
                             .user_classes = {"posixaccount", "person", "inetorgperson", "user"},
                             .filter = realm.filter}};
  job.connection = std::move(connection);
  // Replaces the limit that came with the connection settings.
  job.connection.time_limit = std::chrono::hours(1);
  if (auto attributes = parse<zek::SyncAttributes>(realm.sync_attributes)) job.attributes = std::move(*attributes);
  for (const auto& name : {job.attributes.email, job.attributes.firstname, job.attributes.lastname})
    if (name) job.search.attributes.push_back(*name);
  // Replaces the classes above and doesn't add to them.
  if (auto classes = parse<std::vector<std::string>>(realm.user_classes)) job.search.user_classes = std::move(*classes);

  const auto defaults = parse<zek::SyncDefaultsOptions>(realm.sync_defaults_options);
  // The last list that is set wins as a whole: defaults of "acl;entry;properties" and a request
  // for "entry" leave just "entry".
  for (const auto* said : {defaults ? &defaults->remove_vanished : nullptr, &options.remove_vanished})
    if (said && *said) job.remove_vanished = **said;
  job.enable_new = options.enable_new.value_or(defaults ? defaults->enable_new.value_or(true) : true);
  return job;
}

void run_user_sync(const UserSyncJob& job, const std::vector<LdapEntry>& entries, UserConfig& users, AclTree& acl) {
  // Kept apart until all entries are read, so that the log can tell whether the distinguished
  // names saved anybody.
  std::set<Userid> present, in_dn;
  Accounts accounts(users, job.realm);
  std::size_t nameless = 0;
  for (const LdapEntry& entry : entries) {
    const auto* names = entry.values_of(job.connection.user_attr);
    if (!names || names->empty()) {
      ++nameless;
      find_in_dn(entry, job.realm, accounts, in_dn);
      continue;
    }
    // An entry with an unusable name is skipped with a warning, and the others still count.
    try {
      present.insert(bring_in(job, entry, names->front(), accounts, users));
    } catch (const Error& error) {
      logging::warn("ignoring `{:.200}`: {:.200}", text::on_one_line(entry.dn), error.message());
    }
  }
  const std::size_t named = present.size();
  // Adds only those that weren't there. With 10 named users and 2 from distinguished names, one of
  // them named already, the size is 11, and being more than 10 it makes the message a warning.
  present.merge(in_dn);
  if (nameless > 0)  // contacts never have it
    logging::log(present.size() > named ? logging::Level::kWarn : logging::Level::kInfo,
                 "{} entries have no attribute `{}`, or it can't be read", nameless, job.connection.user_attr);
  // A group was renamed, perhaps, or our account may not read there any more.
  if (present.empty()) throw Error("the LDAP server has no users for this realm, so nothing is changed");
  if (removes(job, RemoveVanished::entry)) remove_vanished_users(job, present, users, acl);
  // Comes last, so that those just removed don't count: 49,990 users with 20 new and 15 gone make
  // 49,995, which fits, though it was 50,010 in between.
  access_control::refuse_crowd(users, job.realm);
}

// Walks both ways: users from before that are missing afterwards are gone, and those from
// afterwards that were missing before are new. Tokens are left out.
static std::vector<Userid> new_and_gone(const UserConfig& before, const UserConfig& after) {
  std::vector<Userid> found;
  for (const auto& [one, other] : {std::pair(&before, &after), std::pair(&after, &before)})
    for (const auto& [id, record] : *one)
      if (const auto* user = std::get_if<User>(&record); user && !other->find(id)) found.push_back(user->userid);
  return found;
}

void execute_sync_job(const UserSyncJob& job, const std::vector<LdapEntry>& entries) {
  config::Change change;
  UserConfig& users = change.edit(user_config);
  AclTree& acl = change.edit(acl_config);
  // A real copy, because `users` is edited in place and new_and_gone() needs both states.
  const UserConfig before = users;
  run_user_sync(job, entries, users, acl);
  // By now the run has logged what it would do and has thrown whatever a real one would throw up
  // to here.
  if (job.dry_run) return;
  // Belongs to the same change, so it has to come before the commit.
  auth_api::forget_credentials(change, new_and_gone(before, users));
  change.commit();
}

}  // namespace ldap_client

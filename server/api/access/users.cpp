// The users of all realms. Their passwords are their realm's affair.
#include "access-control/sessions.hpp"
#include "access-control/user_info.hpp"
#include "auth-api/credentials.hpp"
#include "logging/log.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/account.hpp"
#include "server/auth/realms.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::ApiToken;
using access_control::CachedUserInfo;
using access_control::SessionSalt;
using access_control::User;
using access_control::user_config;
using access_control::UserConfig;
using auth_api::Secret;
using identity::Authid;
using identity::Userid;

constexpr StringSchema kPassword{
    .description = "User Password.", .min_length = 8, .max_length = 64, .format = &single_line_pattern};

struct ListUsers {
  bool include_tokens = false;

  static constexpr bool keeps_underscores = true;
  static constexpr RecordOptions options{.description = "List users"};
  static constexpr auto fields() {
    return Fields{field<&ListUsers::include_tokens>("Include user's API tokens in returned list.",
                                                    BooleanSchema{.default_value = false})
                      .defaulted()};
  }
};

struct UserListItem : User {
  std::vector<ApiToken> tokens;
  std::optional<bool> totp_locked;
  std::optional<std::int64_t> tfa_locked_until;

  static constexpr RecordOptions options{.description = "User properties with added list of ApiTokens"};
  static constexpr auto fields() {
    return Fields{
        access_control::User::fields(),
        field<&UserListItem::tokens>("List of user's API tokens.").defaulted().unless_empty(),
        field<&UserListItem::totp_locked>("True if the user is currently locked out of TOTP factors",
                                          BooleanSchema{.default_value = false}),
        field<&UserListItem::tfa_locked_until>("Contains a timestamp until when a user is locked out of 2nd factors")};
  }
};

struct UserParameter {
  Userid userid;

  static constexpr RecordOptions options{.description = "Read user configuration data."};
  static constexpr auto fields() { return Fields{field<&UserParameter::userid>()}; }
};

struct CreateUser : User {
  std::optional<Secret> password;

  static constexpr RecordOptions options{.description = "Create new user."};
  static constexpr auto fields() {
    return Fields{access_control::User::fields(), field<&CreateUser::password>(kPassword)};
  }
};

struct UpdateUser {
  Userid userid;
  std::optional<Secret> password;
  std::optional<std::string> digest;
  Update<User> changes;

  static constexpr RecordOptions options{.description = "Update user configuration."};
  static constexpr auto fields() {
    return Fields{field<&UpdateUser::userid>(), field<&UpdateUser::password>(kPassword),
                  field<&UpdateUser::digest>(kDigest), update<&UpdateUser::changes>()};
  }
};

struct DeleteUser {
  Userid userid;
  std::optional<std::string> digest;

  static constexpr RecordOptions options{.description = "Remove a user from the configuration file."};
  static constexpr auto fields() { return Fields{field<&DeleteUser::userid>(), field<&DeleteUser::digest>(kDigest)}; }
};

std::vector<UserListItem> list_users(ListUsers parameters, RpcEnvironment env) {
  auto [users, digest] = user_config.read();
  Authid caller = access_control::caller_of(env);
  bool sees_all = CachedUserInfo::load()->holds(caller, "access/users", access_control::kSystemAudit);
  env.set_result_attribute("digest", digest);
  std::map<Userid, std::vector<ApiToken>> tokens;
  if (parameters.include_tokens) tokens = tokens_by_owner(users);
  std::vector<UserListItem> list;
  for (const auto& [id, record] : users) {
    const auto* user = std::get_if<User>(&record);
    if (!user || (!sees_all && user->userid != caller.user)) continue;
    list.emplace_back(*user).tokens = std::move(tokens[user->userid]);
  }
  return list;
}

User& find_user(UserConfig& users, const Userid& id) {
  User* user = users.find<User>(id.to_string());
  if (!user) throw Error("no such user '{}'", id.to_string());
  return *user;
}

User read_user(UserParameter parameters, RpcEnvironment env) {
  auto [users, digest] = user_config.read();
  User user = find_user(users, parameters.userid);
  env.set_result_attribute("digest", digest);
  return user;
}

// Whoever sets the password of a system user can become him.
void refuse_system_users(const Userid& user, const Authid& caller) {
  if (user.realm() == "pam" && !access_control::is_superuser(caller))
    throw Error("only superuser can edit pam credentials!");
}

struct AccountChange {
  Userid user;
  std::function<void(config::Change&, UserConfig&)> apply;  // throws what is against it
  std::optional<std::string> digest;
  std::optional<Secret> password;
};

void apply(const AccountChange& account, const SessionSalt& salt, const auth_api::PasswordChange& set_password) {
  config::Change change;
  UserConfig& users = change.edit(user_config, account.digest);
  access_control::check_session_salt(account.user, salt);
  account.apply(change, users);
  if (set_password) set_password(change);
  change.commit();
}

// A realm may put a password in force at once. So everything that is against the change is looked for before, and again
// under the lock, which nobody holds while a password is hashed.
Async<void> save(AccountChange account, auth_api::ClientIp client) {
  const SessionSalt salt = access_control::session_salt(account.user);
  if (!account.password) co_return co_await async::blocking([=] { apply(account, salt, {}); });
  co_await async::blocking([=] {
    config::Change trial;
    account.apply(trial, trial.edit(user_config, account.digest));
    trial.check();
  });
  const auto set_password = co_await auth::prepare_password(account.user, salt, *account.password, std::move(client));
  try {
    co_await async::blocking([=] { apply(account, salt, set_password); });
  } catch (const Error& error) {
    if (set_password) throw;
    throw Error("the password was changed, but nothing else: {}", error.message());
  }
}

Async<void> create_user(CreateUser parameters, RpcEnvironment env) {
  const Userid& id = parameters.userid;
  access_control::check_new_user(id);
  if (parameters.password) refuse_system_users(id, access_control::caller_of(env));
  co_await async::blocking([=] { auth::lookup_authenticator(id.realm()); });  // there must be one
  const auto add = [user = User(parameters)](config::Change& change, UserConfig& users) {
    const std::string& name = user.userid.to_string();
    if (users.find(name)) throw Error("user '{}' already exists.", name);
    users.insert(name, user);
    auth_api::forget_credentials(change, {&user.userid, 1});
  };
  co_await save({.user = id, .apply = add, .digest = {}, .password = parameters.password}, auth::client_ip(env));
}

Async<void> update_user(UpdateUser parameters, RpcEnvironment env) {
  const Userid& id = parameters.userid;
  const Authid caller = access_control::caller_of(env);
  // Users may change their own password. Their API tokens may not: they can have fewer rights.
  const bool is_reset = parameters.password && caller != Authid{id, {}};
  if (is_reset) refuse_system_users(id, caller);
  const auto update = [id, caller, is_reset, changes = parameters.changes](config::Change& change, UserConfig& users) {
    User& user = find_user(users, id);
    const bool was_active = access_control::is_active(user);
    if ((changes.gives("expire") || changes.deletes("expire")) &&
        !CachedUserInfo::load()->holds(caller, "access/users", access_control::kAccessModify))
      throw Error("modifying expiration date not allowed");
    change_account(changes, user);
    // Perhaps somebody else uses his account.
    if (is_reset || !was_active || !access_control::is_active(user)) access_control::end_sessions(change, {&id, 1});
  };
  co_await save({.user = id, .apply = update, .digest = parameters.digest, .password = parameters.password},
                auth::client_ip(env));
}

void delete_user(DeleteUser parameters, RpcEnvironment env) {
  const Userid& id = parameters.userid;
  refuse_unless_root_himself(id, access_control::caller_of(env));
  config::Change change;
  UserConfig& users = change.edit(user_config, parameters.digest);
  if (!users.remove(id.to_string())) throw Error("user '{}' does not exist.", id.to_string());
  access_control::AclTree& acl = change.edit(access_control::acl_config);
  acl.delete_authid({id, {}});
  const std::vector<ApiToken> tokens = tokens_by_owner(users)[id];
  for (const ApiToken& token : tokens) {
    users.remove(token.tokenid.to_string());
    acl.delete_authid(token.tokenid);
  }
  try {
    auth_api::forget_credentials(change, {&id, 1});
  } catch (const std::exception&) {
    logging::error("error removing password after deleting user {}: {}", id.to_string(),
                   chain(std::current_exception()));
  }
  change.commit();
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_users>(
    {.description = "List users",
     .access = &anybody,
     .access_description = "Returns all or just the logged-in user (/API token owner), depending on privileges."});
static constexpr ApiMethod kCreate =
    api_method<create_user>({.description = "Create new user.", .access = &kMayEditUsers, .is_protected = true});
static constexpr ApiMethod kRead =
    api_method<read_user>({.description = "Read user configuration data.", .access = &kMayReadUser});
static constexpr ApiMethod kUpdate = api_method<update_user>(
    {.description = "Update user configuration.", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kDelete = api_method<delete_user>(
    {.description = "Remove a user from the configuration file.", .access = &kMayEditUser, .is_protected = true});

static constexpr auto kBranches = branches({{"token", &user_tokens}});
static constexpr Router kUser{.get = &kRead, .put = &kUpdate, .del = &kDelete, .branches = kBranches};

constinit const Router users{.get = &kList, .post = &kCreate, .match_all = {"userid", &kUser}};

}  // namespace api

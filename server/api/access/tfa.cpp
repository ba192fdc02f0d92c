// The second factors of users. Whoever changes them confirms that with his own password.
#include "access-control/user_info.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/account.hpp"
#include "server/auth/realms.hpp"
#include "tfa/entries.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using auth_api::Secret;
using identity::Authid;
using identity::Userid;
using tfa::tfa_config;
using tfa::TfaAddResult;
using tfa::TfaConfig;
using tfa::TfaEntryInfo;
using tfa::TfaInfo;

// An empty password is refused by the schema, before any realm is asked.
constexpr StringSchema kPassword{
    .description = "Password.", .min_length = 1, .max_length = 1024, .format = &single_line_pattern};

// The parameter structs below build on this one, so that userid and id are declared once for the
// routes that share them.
struct TfaOwner {
  Userid userid;
  static constexpr auto fields() { return members<&TfaOwner::userid>; }
};

struct TfaParameter : TfaOwner {
  std::string id;
  static constexpr auto fields() { return Fields{TfaOwner::fields(), field<&TfaParameter::id>("the tfa entry id")}; }
};

// Takes the fields of the new entry along with the owner and the confirming password, so the whole
// object can be passed on to tfa::add_entry.
struct AddTfa : tfa::NewTfaEntry {
  Userid userid;
  // Optional in the schema because a superuser needs none; confirm_change refuses anybody else who
  // leaves it out.
  std::optional<Secret> password;

  static constexpr auto fields() {
    return Fields{NewTfaEntry::fields(), field<&AddTfa::userid>(), field<&AddTfa::password>(kPassword)};
  }
};

// Description and enable are optional: what is absent stays as it was.
struct UpdateTfa : TfaParameter {
  std::optional<std::string> description;
  std::optional<bool> enable;
  std::optional<Secret> password;

  static constexpr auto fields() {
    using T = UpdateTfa;
    return Fields{TfaParameter::fields(), field<&T::description>(tfa::kDescription),
                  field<&T::enable>("Whether this entry should currently be enabled or disabled"),
                  field<&T::password>(kPassword)};
  }
};

struct DeleteTfa : TfaParameter {
  std::optional<Secret> password;
  static constexpr auto fields() { return Fields{TfaParameter::fields(), field<&DeleteTfa::password>(kPassword)}; }
};

// One user's row in the full listing. It carries the entry infos and lock states, not the secrets
// of the factors.
struct TfaUserEntries {
  std::string userid;
  std::vector<TfaEntryInfo> entries;
  std::optional<bool> totp_locked;
  std::optional<std::int64_t> tfa_locked_until;

  static constexpr RecordOptions options{.description = "Over the API we only provide the descriptions for TFA data."};
  static constexpr auto fields() {
    using T = TfaUserEntries;
    return Fields{field<&T::userid>("The user this entry belongs to."), field<&T::entries>("TFA entries."),
                  field<&T::totp_locked>("The user is locked out of TOTP authentication."),
                  field<&T::tfa_locked_until>(
                      "If a user's second factor is blocked, this contains the block's expiration time.")};
  }
};

std::vector<TfaUserEntries> list_all(NoParameters, RpcEnvironment env) {
  const Authid caller = access_control::caller_of(env);
  // Audit rights on access/users show all users. Anybody else gets a list with at most his own
  // row.
  const bool sees_all =
      access_control::CachedUserInfo::load()->holds(caller, "access/users", access_control::kSystemAudit);
  std::vector<TfaUserEntries> list;
  for (const auto& [name, user] : tfa_config.read().value.users) {
    // Compares with the user part of the caller, so an API token sees the row of its owner.
    if (!sees_all && name != caller.user.to_string()) continue;
    list.push_back({name, tfa::list_entries(user), user.totp_locked, user.tfa_locked_until});
  }
  return list;
}

// A user without any factors gets an empty list and no error: the index operator makes an empty
// record in the configuration just read, which is not written back.
std::vector<TfaEntryInfo> list_entries(TfaOwner parameters, RpcEnvironment) {
  return tfa::list_entries(tfa_config.read().value.users[parameters.userid.to_string()]);
}

Error no_entry(const TfaParameter& parameters) {
  return Error::http(404, "no such tfa entry: {}/{}", parameters.userid.to_string(), parameters.id);
}

// Searches the same listing that list_entries returns, so an unknown user and an unknown id both
// end in the 404 below.
TfaEntryInfo read_entry(TfaParameter parameters, RpcEnvironment env) {
  // The list is a temporary of this loop, so the match can be moved out of it.
  for (TfaEntryInfo& entry : list_entries(parameters, env))
    if (entry.id == parameters.id) return std::move(entry);
  throw no_entry(parameters);
}

// An API token confirms with the password of its owner. Only root himself needs none.
Async<void> confirm_change(Userid user, RpcEnvironment env, std::optional<Secret> password) {
  const Authid caller = access_control::caller_of(env);
  // This comes before the superuser shortcut, so that the shortcut can't skip it.
  refuse_unless_root_himself(user, caller);
  if (access_control::is_superuser(caller)) co_return;
  if (!password) throw Error::http(401, "missing password");
  try {
    // It is the password of the caller that is checked, not that of the user being changed. An
    // administrator who edits somebody else enters his own.
    co_await auth::check_password(caller.user, *password, auth::client_ip(env));
  } catch (const Error& error) {
    if (error.status() == 501)  // his realm checks no passwords
      throw Error::http(401, "this takes an administrator with a password; users of the realm '{}' have none here",
                        caller.user.realm());
    // Whatever status the realm gave, the client gets a 401 with the realm's message.
    throw Error::http(401, "{}", error.message());
  }
}

// Nobody who is being deleted gets a factor that outlives him.
void edit_factors_of(const Userid& user, const std::function<void(TfaConfig&)>& change) {
  // Held until the edit is done. A deletion that takes this lock can't slip in between the check
  // that the user exists and the writing of his factors.
  const auto users_lock = access_control::user_config.lock();
  if (!access_control::cached_user_config()->find<access_control::User>(user.to_string()))
    throw Error::http(401, "user '{}' does not exists.", user.to_string());
  tfa_config.edit({}, change);
}

// Runs after confirm_change. The configuration edit is the outer step and the pending challenges
// the inner one, because tfa::add_entry needs both at once; keep this nesting wherever the two are
// taken together.
TfaAddResult add_confirmed_entry(const AddTfa& parameters) {
  const std::string& name = parameters.userid.to_string();
  // Filled from within the two nested callbacks, which run before edit_factors_of returns.
  TfaAddResult result;
  edit_factors_of(parameters.userid, [&](TfaConfig& config) {
    tfa::edit_challenges(name, [&](auto& pending) { result = tfa::add_entry(config, pending, name, parameters); });
  });
  return result;
}

Async<TfaAddResult> add_entry(AddTfa parameters, RpcEnvironment env) {
  // The password is confirmed before any lock is taken, so a slow realm doesn't hold up other
  // changes.
  co_await confirm_change(parameters.userid, std::move(env), parameters.password);
  // Locking and editing may wait, so they are handed to async::blocking. The closure has its own
  // copy of the parameters.
  co_return co_await async::blocking([=] { return add_confirmed_entry(parameters); });
}

void update_confirmed_entry(const UpdateTfa& parameters) {
  edit_factors_of(parameters.userid, [&](TfaConfig& config) {
    const auto user = config.users.find(parameters.userid.to_string());
    // A user without a record and a record without this id are treated alike, and the 404 is
    // thrown before anything is assigned.
    TfaInfo* entry = user == config.users.end() ? nullptr : tfa::find_entry(user->second, parameters.id);
    if (!entry) throw Error::http(404, "no such entry: {}/{}", parameters.userid.to_string(), parameters.id);
    if (parameters.description) entry->description = *parameters.description;
    // Enabled is stored as an absent value and disabled as false. So enable=true clears the field,
    // enable=false sets it, and a request without enable leaves it alone.
    if (parameters.enable) entry->enable = *parameters.enable ? std::nullopt : std::optional(false);
  });
}

Async<void> update_entry(UpdateTfa parameters, RpcEnvironment env) {
  co_await confirm_change(parameters.userid, std::move(env), parameters.password);
  co_await async::blocking([=] { update_confirmed_entry(parameters); });
}

// Needs the same confirmation as adding, as removing a factor weakens the login of its owner.
Async<void> delete_entry(DeleteTfa parameters, RpcEnvironment env) {
  co_await confirm_change(parameters.userid, std::move(env), parameters.password);
  co_await async::blocking([=] {
    // Edits the factors directly, without the check in edit_factors_of that the user exists: what
    // is removed can't outlive anybody.
    tfa_config.edit({}, [&](TfaConfig& config) {
      if (!tfa::delete_entry(config, parameters.userid.to_string(), parameters.id)) throw no_entry(parameters);
    });
  });
}

}  // namespace

// Anybody may call this, since list_all filters the rows itself. The methods on a single user
// below ask for kMayEditUser instead, even for reading.
static constexpr ApiMethod kListAll =
    api_method<list_all>({.description = "List user TFA configuration.", .access = &anybody, .is_protected = true});
static constexpr ApiMethod kList = api_method<list_entries>(
    {.description = "List the second factors of a user.", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kAdd = api_method<add_entry>(
    {.description = "Add a TFA entry to the user.", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kRead =
    api_method<read_entry>({.description = "Get a single TFA entry.", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_entry>(
    {.description = "Update user's TFA entry description.", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kDelete = api_method<delete_entry>(
    {.description = "Delete a single TFA entry.", .access = &kMayEditUser, .is_protected = true});

// Reached as userid/id, so both parts of TfaParameter come from the path.
static constexpr Router kEntry{.get = &kRead, .put = &kUpdate, .del = &kDelete};
static constexpr Router kUser{.get = &kList, .post = &kAdd, .match_all = {"id", &kEntry}};

// The first path segment becomes userid, the next one id.
constinit const Router second_factors{.get = &kListAll, .match_all = {"userid", &kUser}};

}  // namespace api

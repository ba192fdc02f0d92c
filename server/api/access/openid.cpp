// Logins at an identity provider: the browser is sent there, and what it brings back is exchanged for a ticket.
#include "access-control/user_info.hpp"
#include "auth-api/credentials.hpp"
#include "auth-api/request_auth.hpp"
#include "json/view.hpp"
#include "openid/client.hpp"
#include "schema/verify.hpp"
#include "server/api/access/access.hpp"
#include "server/api/returning.hpp"
#include "server/auth/realms.hpp"
#include "server/auth/session.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::User;
using access_control::user_config;
using identity::Userid;
using zek::OpenIdRealmConfig;

// begin_exchange() and use_login_state() must get the same directory, as both deal with the same
// login state.
constexpr const char* kStates = "/run/quorvex-fleet-console";

struct StartLogin {
  std::string realm, redirect_url;

  static constexpr RecordOptions options{.description = "Create OpenID Redirect Session"};
  static constexpr auto fields() {
    return Fields{
        field<&StartLogin::realm>(zek::kRealmName),
        field<&StartLogin::redirect_url>("HTTP(s) url with optional port.", StringSchema{.format = &url_pattern})};
  }
};

struct FinishLogin {
  std::string code, state, redirect_url;

  static constexpr RecordOptions options{.description =
                                             "Get a new ticket as an HttpOnly cookie. Supports tickets via cookies."};
  static constexpr auto fields() {
    return Fields{field<&FinishLogin::code>("OpenId authorization code.").secret(),
                  field<&FinishLogin::state>("OpenId state."),
                  field<&FinishLogin::redirect_url>("Redirection Url. The client should set this to used server url.")};
  }
};

// A realm of another type counts as missing. It returns a copy, since the list it searches ends
// with the function, and it may block, so coroutines call it through async::blocking().
OpenIdRealmConfig find_realm(const std::string& name) {
  const auth::Realms realms = auth::realms_for_strangers().value;
  const auto* realm = realms.find<OpenIdRealmConfig>(name);
  if (!realm) throw Error(auth::missing_realm(realms, zek::RealmType::openid, name));
  return *realm;
}

// The browser that begins a login keeps it, so that nobody follows a link into somebody else's session. Programs, which
// follow none, needn't keep anything.
std::string cookie_of(const openid::LoginState& state) { return "__Host-ZEKOpenId-" + state.nonce; }

// Sec-Fetch-Site is sent by browsers themselves, so a request without it is taken for a program's
// and passes. The nonce is part of the cookie's name, so logins begun in several tabs don't
// overwrite each other's; the cookie's value isn't looked at.
void check_browser(const http::Headers& request, const openid::LoginState& state) {
  if (request.text("Sec-Fetch-Site") && auth_api::find_cookies(request, cookie_of(state)).empty())
    throw Error("this login was begun in another browser");
}

// First half of a login: finds the realm, asks its provider for the endpoints, and answers with
// the URL to which the browser should go.
Async<http::Response> start_login(http::Request, StartLogin parameters, RpcEnvironment) {
  OpenIdRealmConfig realm = co_await async::blocking([name = parameters.realm] { return find_realm(name); });
  const auto client = co_await openid::discover_realm_client(std::move(realm), parameters.redirect_url);
  // Made with the same secret that check_login() uses to check what comes back.
  const openid::LoginState state = openid::new_login_state(auth_api::csrf_secret(), parameters.realm);
  http::Response response = auth::json_answer(write_json(client.authorization_url(state)));
  // The cookie lasts as long as the state it belongs to, so it is there whenever the state can
  // still be used.
  auth::set_cookie(response, cookie_of(state), "begun", fmt::format("Max-Age={}; ", openid::kStateAge));
  co_return response;
}

// Takes the name from the realm's claim, or from "sub" if none is set. The words "subject" and
// "username" fall back to "sub" and "preferred_username", but a claim of exactly that name comes
// first. Other words have no fallback: a missing "email" is an error.
std::string user_name(const OpenIdRealmConfig& realm, const JsonValue& claims) {
  const std::string wanted = realm.username_claim.value_or("sub");
  auto name = json::View(claims)[wanted].text();
  if (!name && wanted == "subject") name = json::View(claims)["sub"].text();
  if (!name && wanted == "username") name = json::View(claims)["preferred_username"].text();
  if (!name) throw Error("missing claim '{}'", wanted);
  return *name;
}

// For details that a login can do without: a claim that is missing counts as empty, and one that
// breaks the limits is dropped instead of failing the login.
std::optional<std::string> fitting_claim(const JsonValue& claims, const char* name, const StringSchema& limits) {
  const std::string text(text::trim(json::View(claims)[name].text().value_or("")));
  return fits(limits, text) ? std::optional(text) : std::nullopt;
}

// Adds the account for somebody's first login. Nothing is stored before commit(), so each return
// or throw above it leaves the users as they were.
void create_user(const Userid& id, const JsonValue& claims) {
  access_control::check_new_user(id);
  config::Change change;
  access_control::UserConfig& users = change.edit(user_config);
  // check_user() looked before this edit began, so the account may have come into being since, or
  // may exist but be disabled or expired.
  if (const User* known = users.find<User>(id.to_string())) {
    if (access_control::CachedUserInfo::load()->is_active({id, {}})) return;  // he logged in twice at once
    if (known->enable == false) throw Error("user '{}' is disabled.", id.to_string());
    throw Error("autocreate user failed - '{}' already exists.", id.to_string());
  }
  users.insert(id.to_string(), User{.userid = id,
                                    .firstname = fitting_claim(claims, "given_name", User::kName),
                                    .lastname = fitting_claim(claims, "family_name", User::kName),
                                    .email = fitting_claim(claims, "email", User::kAddress)});
  // Stands after the insert so that the new user is counted, and before the commit so that a
  // refusal stores nothing.
  access_control::refuse_crowd(users, id.realm());
  // Credentials still kept under this name go in the same commit, so the new account doesn't
  // inherit them.
  auth_api::forget_credentials(change, {&id, 1});
  change.commit();
}

// Lets an active user pass. An autocreate that is unset counts as false; where it is true,
// create_user() also words the refusal for a disabled account.
void check_user(const OpenIdRealmConfig& realm, const Userid& id, const JsonValue& claims) {
  if (access_control::CachedUserInfo::load()->is_active({id, {}})) return;
  if (realm.autocreate != true) throw Error("user account '{}' missing, disabled or expired.", id.to_string());
  create_user(id, claims);
}

// `name` is what the log calls somebody who is refused.
Async<Userid> check_login(const http::Headers& request, FinishLogin login, std::optional<std::string>& name) {
  // The state is checked before anything else, since the realm to look for is read from it and the
  // provider is contacted only after that.
  const auto brought = read_json<openid::PublicAuthState>(login.state);
  const auto state = openid::check_login_state(auth_api::csrf_secret(), brought);
  check_browser(request, state);
  const OpenIdRealmConfig realm = co_await async::blocking([=] { return find_realm(brought.realm); });
  const auto client = co_await openid::discover_realm_client(realm, login.redirect_url);
  // Held until the coroutine ends, and so across the request to the provider and the use of the
  // state.
  const auto exchange = co_await async::blocking([=] { return openid::begin_exchange(kStates, brought); });
  const JsonValue claims = co_await client.verify_authorization_code(login.code, state);
  const std::string user = user_name(realm, claims);
  const Userid id = Userid::parse(fmt::format("{}@{}", user, realm.realm));
  // Set only now, so a failure up to here is logged without a name, while a user refused below is
  // logged with his.
  name = user;
  co_await async::blocking([=] {
    // Comes before check_user(), so a state is used up even when the user is then refused.
    openid::use_login_state(kStates, brought);
    check_user(realm, id, claims);
  });
  co_return id;
}

// Second half of a login: exchanges what the browser brought for a session. The request is taken
// by value, and the coroutine's frame keeps it and the name alive while check_login() holds
// references to them.
Async<http::Response> finish_login(http::Request request, FinishLogin login, RpcEnvironment env) {
  // Outside the try block, so this refusal keeps its own error and isn't logged as a failed login
  // below.
  auth::refuse_foreign_login(request.headers);
  std::optional<std::string> name;
  std::string refusal;
  try {
    const Userid user = co_await check_login(request.headers, std::move(login), name);
    co_return auth::start_session(user, access_control::session_salt(user), env);
  } catch (const std::exception& error) {
    // Whatever went wrong, the log and the client get the same text, and the client a 401.
    refusal = error.what();
  }
  env.log_auth_failure(name, refusal);
  throw Error::http(401, "{}", refusal);
}

// The handler returns a finished HTTP response, which says nothing about its content, so the type
// of the result is named here.
constexpr ApiMethod kStart = returning<std::string>(
    api_method<start_login>({.description = "Create OpenID Redirect Session",
                             .access = &world,
                             .access_description = "Anyone can access this (before the user is authenticated).",
                             .is_protected = true}));
constexpr ApiMethod kFinish = returning<auth::TicketResponse>(
    api_method<finish_login>({.description = "Get a new ticket as an HttpOnly cookie. Supports tickets via cookies.",
                              .access = &world,
                              .is_protected = true,
                              .reload_timezone = true}));

// A client posts to auth-url first and to login when the provider has sent the browser back.
constexpr auto kBranches = branches({{"auth-url", &on_post<kStart>}, {"login", &on_post<kFinish>}});

}  // namespace

constinit const Router openid_logins = index_of<kBranches>;

}  // namespace api

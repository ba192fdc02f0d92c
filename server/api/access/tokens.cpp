// API tokens: programs log in with their secrets, as a part of their owner.
#include "access-control/secret_store.hpp"
#include "access-control/sessions.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/account.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::ApiToken;
using access_control::NewSecret;
using access_control::SessionSalt;
using access_control::user_config;
using access_control::UserConfig;
using identity::Authid;
using identity::TokenName;
using identity::Userid;

struct TokenOwner {
  Userid userid;

  static constexpr RecordOptions options{.description = "List user's API tokens"};
  static constexpr auto fields() { return Fields{field<&TokenOwner::userid>()}; }
};

// Names one token by its owner and its name within that owner. The requests that read, create,
// change or delete a token share it.
struct TokenParameter {
  Userid userid;
  TokenName token_name;

  // The text form of this id is the key in the user configuration as well as in the secret store,
  // so both must be changed under the same id.
  Authid id() const { return {userid, token_name}; }

  static constexpr RecordOptions options{.description = "Read user's API token metadata"};
  static constexpr auto fields() { return members<&TokenParameter::userid, &TokenParameter::token_name>; }
};

// Adds the bare name to the token's own fields, so that clients needn't split it from the tokenid.
struct TokenListItem : ApiToken {
  TokenName token_name;

  static constexpr RecordOptions options{.description = "A Token Entry that contains the token-name"};
  static constexpr auto fields() {
    return Fields{access_control::ApiToken::fields(), field<&TokenListItem::token_name>()};
  }
};

// The only time that a secret is shown.
struct ApiTokenSecretPair {
  Authid tokenid;
  // The secret in plain text. What the store gets is its hash, so it can't be read back later.
  std::string value;

  static constexpr RecordOptions options{.description = "ApiToken id / secret pair"};
  static constexpr auto fields() {
    return Fields{field<&ApiTokenSecretPair::tokenid>(),
                  field<&ApiTokenSecretPair::value>("The secret associated with the token.")};
  }
};

// Metadata for the new token. The secret is not among the parameters, because the server generates
// it.
struct GenerateToken : TokenParameter {
  std::optional<std::string> comment;
  std::optional<bool> enable;
  std::optional<std::int64_t> expire;
  // Goes to change.edit along with the configuration to be changed. Listing and reading return
  // such a digest as a result attribute.
  std::optional<std::string> digest;

  static constexpr RecordOptions options{.description = "Generate a new API token with given metadata"};
  static constexpr auto fields() {
    return Fields{TokenParameter::fields(), field<&GenerateToken::comment>(access_control::kComment),
                  field<&GenerateToken::enable>(access_control::kEnable),
                  field<&GenerateToken::expire>(access_control::kExpire), field<&GenerateToken::digest>(kDigest)};
  }
};

// Holds the changes to the metadata apart from regenerate and digest, so only_disables can count
// what is really changed.
struct UpdateToken : TokenParameter {
  bool regenerate = false;
  std::optional<std::string> digest;
  Update<ApiToken> changes;

  static constexpr RecordOptions options{.description = "Update user's API token metadata."};
  static constexpr auto fields() {
    return Fields{TokenParameter::fields(),
                  field<&UpdateToken::regenerate>("Regenerate token secret while keeping permissions.",
                                                  BooleanSchema{.default_value = false})
                      .defaulted(),
                  field<&UpdateToken::digest>(kDigest), update<&UpdateToken::changes>()};
  }
};

struct DeleteToken : TokenParameter {
  std::optional<std::string> digest;

  static constexpr RecordOptions options{.description = "Delete a user's API token"};
  static constexpr auto fields() { return Fields{TokenParameter::fields(), field<&DeleteToken::digest>(kDigest)}; }
};

std::vector<TokenListItem> list_tokens(TokenOwner parameters, RpcEnvironment env) {
  auto [users, digest] = user_config.read();
  env.set_result_attribute("digest", digest);
  std::vector<TokenListItem> list;
  auto tokens = tokens_by_owner(users);
  // An owner without tokens gets an empty list. The name is taken out of the optional unchecked,
  // so a configured token's id must have its token part.
  for (const ApiToken& token : tokens[parameters.userid]) list.push_back({token, *token.tokenid.token});
  return list;
}

// The reference points into the given configuration: update_token changes the token through it,
// and it must not outlive users.
ApiToken& find_token(UserConfig& users, const Authid& id) {
  ApiToken* token = users.find<ApiToken>(id.to_string());
  if (!token) throw Error("no such token '{}'", id.to_string());
  return *token;
}

ApiToken read_token(TokenParameter parameters, RpcEnvironment env) {
  auto [users, digest] = user_config.read();
  env.set_result_attribute("digest", digest);
  // Returned by value, so the token is copied before the local configuration goes away.
  return find_token(users, parameters.id());
}

// Every request reads them all, so nobody may have them without end.
constexpr std::size_t kMostTokens = 1000;

// Runs all checks on the configuration opened for the change, then adds the token and its secret
// together. A check that throws leaves before the commit.
void add_token(const GenerateToken& parameters, const SessionSalt& salt, const NewSecret& secret) {
  const Authid id = parameters.id();
  config::Change change;
  UserConfig& users = change.edit(user_config, parameters.digest);
  access_control::check_session_salt(id.user, salt);  // by now it may be the next one of that name
  // A token can't exist without its owner.
  if (!users.find<access_control::User>(id.user.to_string())) throw Error("no such user '{}'", id.user.to_string());
  // Looks for a section of any type under this id, not just for a token.
  if (users.find(id.to_string()))
    throw Error("token '{}' for user '{}' already exists.", id.token->to_string(), id.user.to_string());
  // Counted before the insert: with 999 tokens one more is added, with 1000 it is refused.
  if (tokens_by_owner(users)[id.user].size() >= kMostTokens)
    throw Error("{} has {} API tokens, and can't get more", id.user.to_string(), kMostTokens);
  users.insert(id.to_string(), ApiToken{id, parameters.comment, parameters.enable, parameters.expire});
  // Part of the same change as the token itself, so the two are committed by one call.
  access_control::token_secrets().set(change, id.to_string(), secret.hash);
  change.commit();
}

Async<ApiTokenSecretPair> generate_token(GenerateToken parameters, RpcEnvironment env) {
  refuse_unless_root_himself(parameters.userid, access_control::caller_of(env));
  // Taken before the first wait. Generating the secret takes time, in which the user may be
  // deleted and created anew; add_token compares the salt again.
  const SessionSalt salt = access_control::session_salt(parameters.userid);
  // Done before the configuration is opened, so the costly hashing doesn't hold up other changes.
  const NewSecret secret = co_await async::checking_password(&NewSecret::generate);
  co_await async::blocking([=] { add_token(parameters, salt, secret); });
  // The text is handed out after the commit succeeded, so nobody gets a secret for a token that
  // wasn't stored.
  co_return ApiTokenSecretPair{parameters.id(), secret.text};
}

// True for changes of exactly {"enable": false}. With a comment beside it the size is 2, and with
// no changes it is 0, so both count as more than disabling. A digest makes no difference.
bool only_disables(const UpdateToken& parameters) {
  const auto enable = parameters.changes.find("enable");
  return !parameters.regenerate && parameters.changes.size() == 1 && enable != parameters.changes.end() &&
         enable->second == JsonValue(false);
}

Async<std::optional<ApiTokenSecretPair>> update_token(UpdateToken parameters, RpcEnvironment env) {
  // One that is enabled again or expires later still has its secret, which somebody may know.
  if (!only_disables(parameters)) refuse_unless_root_himself(parameters.userid, access_control::caller_of(env));
  // As in generate_token, this marks which user is meant before the waiting starts.
  const SessionSalt salt = access_control::session_salt(parameters.userid);
  std::optional<NewSecret> secret;
  // Without regenerate there is no new hash, and the stored secret is left alone.
  if (parameters.regenerate) secret = co_await async::checking_password(&NewSecret::generate);
  const Authid id = parameters.id();
  co_await async::blocking([=] {
    config::Change change;
    UserConfig& users = change.edit(user_config, parameters.digest);
    access_control::check_session_salt(id.user, salt);
    // Throws for an unknown token before the secret store is touched, so no secret is set for an
    // id without a token.
    change_account(parameters.changes, find_token(users, id));
    // The id stays the same, which is why the permissions given to it remain.
    if (secret) access_control::token_secrets().set(change, id.to_string(), secret->hash);
    change.commit();
  });
  // There is nothing to show when the metadata alone changed; the old secret can't be told again.
  if (!secret) co_return std::nullopt;
  co_return ApiTokenSecretPair{id, secret->text};
}

// Removes the token, its permissions and its secret in one change.
void delete_token(DeleteToken parameters, RpcEnvironment) {
  Authid id = parameters.id();
  config::Change change;
  // A missing token ends the request here, before the ACL and the secrets are edited.
  if (!change.edit(user_config, parameters.digest).remove(id.to_string()))
    throw Error("token '{}' of user '{}' does not exist.", id.token->to_string(), id.user.to_string());
  // Otherwise a later token of the same name would inherit these permissions.
  change.edit(access_control::acl_config).delete_authid(id);
  access_control::token_secrets().remove(change, id.to_string());
  change.commit();
}

}  // namespace

// Reading needs the weaker kMayReadUser, and the methods that write need kMayEditUser and are
// protected, as they touch the secrets.
static constexpr ApiMethod kList =
    api_method<list_tokens>({.description = "List user's API tokens", .access = &kMayReadUser});
static constexpr ApiMethod kRead =
    api_method<read_token>({.description = "Read user's API token metadata", .access = &kMayReadUser});
static constexpr ApiMethod kGenerate = api_method<generate_token>(
    {.description = "Generate a new API token with given metadata", .access = &kMayEditUser, .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_token>(
    {.description = "Update user's API token metadata. If regenerate is set to true, the token and it's new secret\n"
                    "will be returned.",
     .access = &kMayEditUser,
     .is_protected = true});
static constexpr ApiMethod kDelete = api_method<delete_token>(
    {.description = "Delete a user's API token", .access = &kMayEditUser, .is_protected = true});

// Creating is a POST on the token's own path, since the client chooses the name.
static constexpr Router kToken{.get = &kRead, .put = &kUpdate, .post = &kGenerate, .del = &kDelete};

// The path segment after the user becomes the token name.
constinit const Router user_tokens{.get = &kList, .match_all = {"token-name", &kToken}};

}  // namespace api

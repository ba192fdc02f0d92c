// The tokens that installers present to get an answer.
#include "server/api/auto_installer/tokens.hpp"

#include "server/api/auto_installer/auto_installer.hpp"

using namespace router;
using namespace schema;
using access_control::NewSecret;
using zek_config::answer_tokens_file;
using zek_config::AnswerToken;
using zek_config::AnswerTokens;

namespace api {
namespace {

// Base of the parameter records for creating, updating and deleting, so that the three methods
// take the id under one schema. delete_token needs nothing more and takes it as it is.
struct TokenId {
  std::string id;

  static constexpr auto fields() { return Fields{field<&TokenId::id>(installer::kTokenId)}; }
};
// What a caller may choose for a new token. The creator and the secret are no parameters: the
// first comes from the caller's login, the second is generated.
struct CreateAnswerToken : TokenId {
  std::optional<std::string> comment;
  std::optional<bool> enabled;
  std::optional<std::int64_t> expire_at;

  // This hides the function of the same name in TokenId, so the base's fields have to be listed
  // here again or the id would be lost as a parameter.
  static constexpr auto fields() {
    return Fields{
        TokenId::fields(),
        field<&CreateAnswerToken::comment>("Comment.", StringSchema{.max_length = 128, .format = &single_line_pattern}),
        field<&CreateAnswerToken::enabled>("Whether the token is enabled.", BooleanSchema{.default_value = true}),
        field<&CreateAnswerToken::expire_at>(
            "Token expiration date, in seconds since the epoch. '0' means no expiration.",
            IntegerSchema{.default_value = 0, .minimum = 0})};
  }
};
struct UpdateAnswerToken : TokenId {
  bool regenerate_secret = false;
  std::optional<std::string> digest;
  // The members of the stored token to set or delete. They are applied in place by change_token.
  Update<AnswerToken> changes;

  static constexpr auto fields() {
    return Fields{TokenId::fields(),
                  field<&UpdateAnswerToken::regenerate_secret>(
                      "Whether to regenerate the current secret, invalidating the old one.",
                      BooleanSchema{.default_value = false})
                      .defaulted(),
                  field<&UpdateAnswerToken::digest>(kDigest), update<&UpdateAnswerToken::changes>()};
  }
};

struct ChangedAnswerToken {
  AnswerToken token;
  // Set only by change_token, and only when a new secret was generated; the stored hash can't give
  // the text back later.
  std::optional<std::string> secret;

  static constexpr RecordOptions options{.description = "Result when updating a token."};
  static constexpr auto fields() {
    return Fields{field<&ChangedAnswerToken::token>(),
                  field<&ChangedAnswerToken::secret>("The secret, if a new one was requested to be generated.")
                      .null_when_unset()};
  }
};

std::vector<AnswerToken> list_tokens(NoParameters, RpcEnvironment env) {
  auto [tokens, digest] = answer_tokens_file.read();
  // The digest goes beside the list rather than in it. A caller can give it back to update_token,
  // which hands it to the edit of the same file.
  env.set_result_attribute("digest", digest);
  std::vector<AnswerToken> list;
  for (const auto& [_, token] : tokens) list.push_back(token);
  return list;
}

Async<NewAnswerToken> create_token(CreateAnswerToken given, RpcEnvironment env) {
  // The secret is made before any change is opened, so that the configuration isn't being edited
  // while this waits.
  const NewSecret secret = co_await async::checking_password(&NewSecret::generate);
  // The creator stays empty here because issue_answer_token overwrites it with the caller's user.
  const AnswerToken token{.id = given.id,
                          .created_by = {},
                          .comment = given.comment,
                          .enabled = given.enabled,
                          .expire_at = given.expire_at};
  // The lambda works on its own copies. issue_answer_token only prepares the edits: if it throws,
  // the commit is never reached and no token is stored.
  co_return co_await async::blocking([=] {
    config::Change change;
    NewAnswerToken issued = issue_answer_token(change, token, secret, env);
    change.commit();
    return issued;
  });
}

// Does the blocking half of update_token. An empty secret means that the present one stays valid
// and the token keeps its place in the list.
ChangedAnswerToken change_token(const UpdateAnswerToken& given, const std::optional<NewSecret>& secret) {
  config::Change change;
  AnswerTokens& tokens = change.edit(answer_tokens_file, given.digest);
  AnswerToken* stored = tokens.find(given.id);
  if (!stored) throw Error::http(404, "no such access token: {}", given.id);
  // This changes the entry within the opened file, so without a new secret nothing else has to be
  // written back.
  given.changes.apply(*stored);
  // The copy has to be taken after the changes are applied and before the entry is removed below,
  // since stored points into the list and must not be used after that.
  ChangedAnswerToken changed{*stored, {}};
  if (secret) {
    tokens.remove(given.id);  // it moves to the end
    tokens.insert(given.id, changed.token);
    // Only the hash is stored, and in the same change as the token, so that one commit covers
    // both. The text leaves in the reply.
    access_control::answer_token_secrets().set(change, given.id, secret->hash);
    changed.secret = secret->text;
  }
  change.commit();
  return changed;
}

Async<ChangedAnswerToken> update_token(UpdateAnswerToken given, RpcEnvironment) {
  std::optional<NewSecret> secret;
  if (given.regenerate_secret) secret = co_await async::checking_password(&NewSecret::generate);
  co_return co_await async::blocking([=] { return change_token(given, secret); });
}

// No configuration can begin to use the token meanwhile.
void delete_token(TokenId given, RpcEnvironment) {
  // Declared before the change, the guard is released after it, so the lock spans the search, the
  // removal and the commit.
  const auto configs_guard = zek_config::prepared_configs_file.lock();
  // Collects the ids of the configurations that list the token: two of them, a and b, give "a, b".
  // An empty text means that the token is unused.
  std::string users;
  for (const auto& [id, config] : zek_config::prepared_configs_file.read().value)
    if (std::ranges::find(config.authorized_tokens, given.id) != config.authorized_tokens.end())
      users += (users.empty() ? "" : ", ") + id;
  if (!users.empty()) throw Error::http(409, "token still in use by answer configurations: {}", users);
  config::Change change;
  // An unknown id is noticed by the removal itself. The error leaves before the commit, so the
  // secrets stay as they were.
  if (!change.edit(answer_tokens_file).remove(given.id)) throw Error("unknown token: {}", given.id);
  access_control::answer_token_secrets().remove(change, given.id);
  change.commit();
}

}  // namespace

// Prepares the token and its secret in the caller's change, without committing. The caller must
// commit before it hands out the result, or the secret would belong to no stored token.
NewAnswerToken issue_answer_token(config::Change& change, AnswerToken token, const NewSecret& secret,
                                  const RpcEnvironment& env) {
  if (!env.auth_id()) throw Error("no authid");
  // Whatever creator the caller filled in is replaced. Only the user part of the login is kept.
  token.created_by = identity::Authid::parse(*env.auth_id()).user;
  AnswerTokens& tokens = change.edit(answer_tokens_file);
  // Without this check a second token of the same id would reach the insertion and the secret
  // below, where it could touch the existing one.
  if (tokens.find(token.id))
    throw with_context("failed to create new token", std::make_exception_ptr(Error("token already exists")));
  tokens.insert(token.id, token);
  access_control::answer_token_secrets().set(change, token.id, secret.hash);
  // The token may be moved only here, as its id is still needed for both entries above.
  return {std::move(token), secret.text};
}

static constexpr ApiMethod kList = api_method<list_tokens>(
    {.description = "Get all tokens that can be used for authenticating automated installations requests.",
     .access = &kMayReadInstallations});
static constexpr ApiMethod kCreate =
    api_method<create_token>({.description = "Creates a new token for authenticating automated installations.",
                              .access = &kMayChangeInstallations,
                              .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_token>(
    {.description = "Updates an existing access token.", .access = &kMayChangeInstallations, .is_protected = true});
static constexpr ApiMethod kDelete = api_method<delete_token>(
    {.description = "Deletes an answer token. If the token is currently in use by any prepared answer configuration, "
                    "the deletion will fail.",
     .access = &kMayChangeInstallations,
     .is_protected = true});

// There is no way to get a single token; its data come with the list.
static constexpr Router kToken{.put = &kUpdate, .del = &kDelete};
constinit const Router answer_tokens{.get = &kList, .post = &kCreate, .match_all = {"id", &kToken}};

}  // namespace api

/*
 * Lets other code of the server issue answer tokens too. issue_answer_token puts the token and the
 * hash of its secret into a change that the caller owns and must commit, and returns the secret's
 * text for handing out.
 */
#pragma once
#include "access-control/secret_store.hpp"
#include "router/environment.hpp"
#include "zek-config/auto_install.hpp"

namespace api {

struct NewAnswerToken {
  zek_config::AnswerToken token;
  std::string secret;

  static constexpr schema::RecordOptions options{.description = "Result when creating a new token."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&NewAnswerToken::token>(), field<&NewAnswerToken::secret>("The secret value itself.")};
  }
};

// Adds the token as its caller's, with this secret.
NewAnswerToken issue_answer_token(config::Change& change, zek_config::AnswerToken token,
                                  const access_control::NewSecret& secret, const router::RpcEnvironment& env);

}  // namespace api

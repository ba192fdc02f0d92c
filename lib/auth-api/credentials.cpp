/*
 * Takes away what users log in with, as part of one change: first user by user, then the sessions
 * of all of them together.
 */
#include "auth-api/credentials.hpp"

#include "access-control/acl_tree.hpp"
#include "access-control/secret_store.hpp"
#include "access-control/sessions.hpp"
#include "tfa/entries.hpp"

namespace auth_api {

void forget_credentials(config::Change& change, std::span<const identity::Userid> users) {
  for (const identity::Userid& user : users) {
    // Whoever comes back to his rights needs them as before.
    if (!change.edit(access_control::acl_config).mentions({user, {}})) tfa::remove_user(change, user.to_string());
    access_control::token_secrets().remove_tokens_of(change, user);
    // These passwords are stored under the bare name: without the check, forgetting eve@pam would
    // delete the password of eve@zek.
    if (user.realm() == "zek") access_control::passwords().remove(change, std::string(user.name()));
  }
  access_control::end_sessions(change, users);
}

}  // namespace auth_api

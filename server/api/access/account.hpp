// What editing users and editing API tokens have in common.
#pragma once
#include "access-control/privileges.hpp"
#include "access-control/user_info.hpp"
#include "text/utf8.hpp"

namespace api {

// Everybody sees and edits himself.
inline constexpr router::Permission kMayEditUsers = router::privilege("access/users", access_control::kAccessModify);
inline constexpr std::array kReaders{router::privilege("access/users", access_control::kSystemAudit),
                                     router::user_param("userid")};
inline constexpr std::array kEditors{kMayEditUsers, router::user_param("userid")};
inline constexpr router::Permission kMayReadUser = router::any_of(kReaders), kMayEditUser = router::any_of(kEditors);

// Whoever holds a credential of root's becomes root of this host. So nobody else makes or renews one, takes one away
// that guards him, or deletes his account, which would come back without any.
inline void refuse_unless_root_himself(const identity::Userid& user, const identity::Authid& caller) {
  if (user == identity::root_authid().user && !access_control::is_superuser(caller))
    throw Error::http(403, "only root@pam himself may do this");
}

// Applies the changes to a user or token. What is given as its default is left out, and so is a comment of blanks.
template <class T>
void change_account(const schema::Update<T>& changes, T& account) {
  changes.apply(account);
  if (changes.gives("comment") && account.comment) {
    account.comment = std::string(text::trim(*account.comment));
    if (account.comment->empty()) account.comment.reset();
  }
  if (changes.gives("enable") && account.enable.value_or(true)) account.enable.reset();
  if (changes.gives("expire") && account.expire.value_or(0) <= 0) account.expire.reset();
}

}  // namespace api

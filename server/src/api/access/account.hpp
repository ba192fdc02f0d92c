// What editing users and editing API tokens have in common.
#pragma once
#include "access-control/users.hpp"
#include "text/utf8.hpp"

namespace api {

constexpr std::string_view kUsersPath = "access/users";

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

#include "identity/userid.hpp"

#include <gmock/gmock.h>

#include "schema/verify.hpp"
#include "text/testing.hpp"

namespace identity {
namespace {

template <class T>
std::string parsed(std::string_view text) {
  return outcome([&] { return T::parse(text).to_string(); });
}

TEST(Identities, SplitAtTheLastSigns) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"root@pam", "root@pam"},
      {"us!er@pam", "us!er@pam"},
      {"user@pam!tok", "user@pam!tok"},
      {"user@pam!", "empty token name in userid"},
      {"user@pam!a b", "invalid token name"},
      {"user@pam!t1!t2", "invalid realm in user id"},
      {"user@p", "invalid realm in user id"},
      {"user@-pam", "invalid realm in user id"},
      {"user@pam\n", "invalid realm in user id"},
      {"@pam", "invalid user name in user id"},
      {"a/b@pam", "invalid user name in user id"},
      {"a\u2003b@pam", "invalid user name in user id"},
      {"userpam", "not a valid user id"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(parsed<Authid>(text), expected) << text;
  Userid user = Userid::parse("a@b@pam");
  EXPECT_EQ(user.name(), "a@b");
  EXPECT_EQ(user.realm(), "pam");
  EXPECT_EQ(Authid::parse("root@pam"), root_authid());
  EXPECT_THROW(schema::check_string_constraints(kUserId, std::string(61, 'a') + "@pam"), Error);
  EXPECT_THROW(schema::read_json<Userid>("\"nobody\""), Error);
}

}  // namespace
}  // namespace identity

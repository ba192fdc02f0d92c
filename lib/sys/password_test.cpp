/*
 * Checks that a password passes against its own hash only, and that a bad stored hash gives
 * another error than a wrong password.
 */
#include "sys/password.hpp"

#include <gtest/gtest.h>

#include "text/testing.hpp"

namespace sys {
namespace {

TEST(Passwords, VerifyAgainstTheirHashes) {
  std::string hash = hash_password_yescrypt("secret");
  EXPECT_TRUE(hash.starts_with("$y$"));
  // The salt is drawn anew, so equal passwords get different hashes.
  EXPECT_NE(hash, hash_password_yescrypt("secret"));
  EXPECT_EQ(outcome([&] { verify_crypt_password("secret", hash); }), "no error");
  EXPECT_EQ(outcome([&] { verify_crypt_password("Secret", hash); }), "invalid credentials");
  EXPECT_EQ(outcome([&] { verify_crypt_password("secret", "*"); }), "internal error: crypt_r returned invalid hash");
}

}  // namespace
}  // namespace sys

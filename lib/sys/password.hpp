// Passwords and other secrets as yescrypt hashes.
#pragma once
#include <string>
#include <string_view>

namespace sys {

std::string hash_password_yescrypt(std::string_view password);
// Takes about 20 ms. Throws "invalid credentials", or what is wrong with the stored hash.
void verify_crypt_password(std::string_view password, const std::string& hash);

// In a time that does not depend on where the texts differ.
bool equal_secrets(std::string_view a, std::string_view b);

}  // namespace sys

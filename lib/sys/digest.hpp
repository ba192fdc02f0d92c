#pragma once
#include <string>
#include <string_view>

namespace sys {

std::string sha256(std::string_view data);      // 32 bytes
std::string sha256_hex(std::string_view data);  // 64 hexadecimal digits

}  // namespace sys

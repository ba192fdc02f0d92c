// Bytes as text.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace text {

std::string to_base64(std::string_view bytes);      // standard alphabet, padded
std::string to_base64_url(std::string_view bytes);  // URL-safe alphabet, no padding
// Both take the text with or without padding.
std::optional<std::string> from_base64(std::string_view text);
std::optional<std::string> from_base64_url(std::string_view text);

std::string to_base32(std::string_view bytes);                  // upper case, no padding
std::optional<std::string> from_base32(std::string_view text);  // in any case, with or without padding

std::string to_hex(std::string_view bytes);  // lower case
std::optional<std::string> from_hex(std::string_view text);

}  // namespace text

#include "text/base64.hpp"

#include <bit>
#include <cstdint>

namespace text {
namespace {

constexpr std::string_view kStandard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrlSafe = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr std::string_view kBase32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// Every character of the text stands for as many bits as the alphabet can tell apart.
int bits_per_character(std::string_view alphabet) { return std::countr_zero(alphabet.size()); }

std::string encode(std::string_view bytes, std::string_view alphabet) {
  const int width = bits_per_character(alphabet);
  std::string out;
  out.reserve(bytes.size() * 8 / width + 4);
  std::uint32_t bits = 0;
  int count = 0;
  auto put = [&](std::uint32_t value) { out += alphabet[value % alphabet.size()]; };
  for (unsigned char byte : bytes) {
    bits = bits << 8 | byte;
    for (count += 8; count >= width; count -= width) put(bits >> (count - width));
  }
  if (count > 0) put(bits << (width - count));
  return out;
}

struct Decoded {
  std::string bytes;
  std::uint32_t rest;  // the bits behind the last whole byte
};

std::optional<Decoded> decode(std::string_view text, std::string_view alphabet) {
  const int width = bits_per_character(alphabet);
  Decoded out;
  out.bytes.reserve(text.size() * width / 8);
  std::uint32_t bits = 0;
  int count = 0;
  for (char c : text) {
    std::size_t value = alphabet.find(c);
    if (value == alphabet.npos) return std::nullopt;
    bits = bits << width | static_cast<std::uint32_t>(value);
    count += width;
    if (count >= 8) out.bytes += static_cast<char>(bits >> (count -= 8));
  }
  if (count >= width) return std::nullopt;  // the last character says nothing
  out.rest = bits & ((1u << count) - 1);
  return out;
}

// One spelling for each text of bytes: the padding is whole or missing, and no bits are left over.
std::optional<std::string> decode_base64(std::string_view text, std::string_view alphabet) {
  if (text.ends_with('=')) {
    if (text.size() % 4) return std::nullopt;
    text.remove_suffix(text.ends_with("==") ? 2 : 1);
  }
  auto decoded = decode(text, alphabet);
  if (!decoded || decoded->rest) return std::nullopt;
  return std::move(decoded->bytes);
}

int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

std::string to_base64(std::string_view bytes) {
  std::string out = encode(bytes, kStandard);
  out.append(-out.size() % 4, '=');
  return out;
}
std::string to_base64_url(std::string_view bytes) { return encode(bytes, kUrlSafe); }
std::optional<std::string> from_base64(std::string_view text) { return decode_base64(text, kStandard); }
std::optional<std::string> from_base64_url(std::string_view text) { return decode_base64(text, kUrlSafe); }

std::string to_base32(std::string_view bytes) { return encode(bytes, kBase32); }
std::optional<std::string> from_base32(std::string_view text) {
  text = text.substr(0, text.find_last_not_of('=') + 1);
  std::string upper(text);
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  auto decoded = decode(upper, kBase32);
  if (!decoded) return std::nullopt;
  return std::move(decoded->bytes);
}

std::string to_hex(std::string_view bytes) {
  constexpr std::string_view digits = "0123456789abcdef";
  std::string out;
  out.reserve(bytes.size() * 2);
  for (unsigned char byte : bytes) out += {digits[byte >> 4], digits[byte & 15]};
  return out;
}

std::optional<std::string> from_hex(std::string_view text) {
  if (text.size() % 2) return std::nullopt;
  std::string out;
  for (std::size_t i = 0; i < text.size(); i += 2) {
    int high = hex_digit(text[i]), low = hex_digit(text[i + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    out += static_cast<char>(high << 4 | low);
  }
  return out;
}

}  // namespace text

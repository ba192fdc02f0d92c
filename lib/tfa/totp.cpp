/*
 * Reads a TOTP key from its URI, writes it back in one fixed form, and finds the time step to
 * which a code belongs. Parsing splits the URI into label and parameters and lets set_parameter
 * fill the key one parameter at a time. To check a code, step_of computes the codes of three
 * neighbouring steps through truncated_mac and compares. The codec at the end stores an entry as a
 * bare URI or as a record, depending on whether it has a last count.
 */
#include "tfa/totp.hpp"

#include "keys/key.hpp"
#include "text/base64.hpp"
#include "text/number.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace tfa {
namespace {

constexpr std::string_view kPrefix = "otpauth://totp/";

std::string decode_name(std::string_view text) { return text::to_utf8(text::percent_decode(text)); }

// Refuses bytes that aren't UTF-8 with the caller's message, whereas decode_name passes them to
// to_utf8.
std::string decode_strictly(std::string_view text, std::string_view failure) {
  std::string decoded = text::percent_decode(text);
  if (!text::is_utf8(decoded)) throw Error(std::string(failure));
  return decoded;
}

std::string parse_algorithm(std::string_view text) {
  std::string name = text::to_lower(text);
  if (name == "sha1") return "SHA1";
  if (name == "sha256") return "SHA256";
  if (name == "sha512") return "SHA512";
  throw Error("unsupported algorithm: '{}'", text);
}

// A repeated parameter replaces the earlier value, and an issuer given here replaces the one from
// the label, which is read first.
void set_parameter(TotpKey& key, std::string_view name, std::string_view value) {
  // Reads a value that isn't secret.
  auto read = [&](auto parse) {
    std::string text = decode_strictly(value, fmt::format("failed to decode value '{}'", name));
    try {
      return parse(text);
    } catch (...) {
      throw with_context(fmt::format("failed to parse value '{}'", name));
    }
  };
  if (name == "secret") {
    // The secret doesn't go through `read`, and its messages leave the value out; that of
    // parse_algorithm, for one, quotes it.
    auto secret = text::from_base32(decode_strictly(value, "failed to decode value"));
    if (!secret) throw Error("failed to decode otp secret in otpauth url");
    key.secret = *std::move(secret);
  } else if (name == "digits") {
    // The limit of 255 makes the cast lossless. 0 and 10 to 255 are accepted here, but step_of
    // finds no code for such a key.
    key.digits = static_cast<std::uint8_t>(read([](auto& text) { return text::parse_unsigned(text, 255); }));
  } else if (name == "period") {
    key.period = read([](auto& text) { return text::parse_unsigned(text); });
  } else if (name == "algorithm") {
    key.algorithm = read(parse_algorithm);
  } else if (name == "issuer") {
    key.issuer = decode_name(value);
  } else {
    throw Error("unknown otpauth uri parameter: '{}'", name);
  }
}

// HOTP (RFC 4226) before it is cut to the number of digits.
std::uint32_t truncated_mac(const TotpKey& key, std::uint64_t step) {
  std::string counter;
  // The step as eight bytes, highest first: step 1 is seven zero bytes and a 1.
  for (int shift = 56; shift >= 0; shift -= 8) counter += static_cast<char>(step >> shift);
  const std::string mac = keys::Key::hmac(key.secret).sign(counter, {.digest = key.algorithm.c_str()});
  std::uint32_t value = 0;
  // The low four bits of the last byte say where the four bytes begin. Even at 15 they end at byte
  // 19, within the 20 bytes of SHA1, the shortest MAC here.
  for (char byte : std::string_view(mac).substr(mac.back() & 15, 4))
    value = value << 8 | static_cast<unsigned char>(byte);
  return value & 0x7fffffff;
}

}  // namespace

TotpKey TotpKey::parse(std::string_view uri) {
  if (!uri.starts_with(kPrefix)) throw Error("not an otpauth uri");
  uri.remove_prefix(kPrefix.size());
  const std::size_t query = uri.find('?');
  if (query == uri.npos) throw Error("missing '?' in otp uri");

  TotpKey key;
  std::string_view label = uri.substr(0, query);
  if (const std::size_t colon = label.find(':'); colon != label.npos) {
    key.issuer = decode_name(label.substr(0, colon));
    label.remove_prefix(colon + 1);
  }
  key.account = decode_name(label);
  for (std::string_view parameter : text::split(uri.substr(query + 1), '&')) {
    // Only the first '=' divides, so "secret=mzxw6ytb=" keeps the padding in its value.
    const std::size_t equals = parameter.find('=');
    const std::string name = decode_strictly(parameter.substr(0, equals), "failed to decode key");
    if (equals == parameter.npos) throw Error("bad value in otpauth uri");
    set_parameter(key, name, parameter.substr(equals + 1));
  }
  if (key.secret.empty()) throw Error("missing secret in otpauth url");
  return key;
}

std::string TotpKey::to_string() const {
  auto encode = [](std::string_view text) { return text::percent_encode(text, ""); };
  std::string uri(kPrefix);
  if (issuer) uri += encode(*issuer) + ":";
  uri += fmt::format("{}?secret={}&digits={}&algorithm={}&period={}", encode(account), text::to_base32(secret), digits,
                     algorithm, period);
  if (issuer) uri += "&issuer=" + encode(*issuer);
  return uri;
}

std::optional<std::uint64_t> TotpKey::step_of(std::string_view code, std::int64_t now) const {
  if (now < 0) throw Error("refusing to create otp value for negative time");
  // The length must match exactly, as the comparison below is one of numbers, which ignores
  // leading zeros. The MAC is cut to 31 bits, at most 2,147,483,647, so more than 9 digits are
  // refused.
  if (period == 0 || digits == 0 || digits > 9 || code.size() != digits) return std::nullopt;
  const auto value = text::to_unsigned(code);
  if (!value) return std::nullopt;
  std::uint64_t codes = 1;
  for (int i = 0; i < digits; ++i) codes *= 10;
  const std::uint64_t current = static_cast<std::uint64_t>(now) / period;
  // At 59 seconds and a period of 30 these are steps 0, 1 and 2. If a code fits several, the
  // earliest is returned.
  for (std::uint64_t step : {current - 1, current, current + 1})
    if (truncated_mac(*this, step) % codes == *value) return step;
  return std::nullopt;
}

}  // namespace tfa

namespace schema {

void ValueCodec<tfa::TotpEntry>::read(json::Reader& in, const json::Token& token, tfa::TotpEntry& value) {
  if (token.kind == json::Token::string)
    ValueCodec<tfa::TotpKey>::read(in, token, value.totp);
  else
    read_record(in, token, describe<tfa::TotpEntry>::record, &value);
}

void ValueCodec<tfa::TotpEntry>::write(json::Writer& out, const tfa::TotpEntry& value) {
  // Tests for presence, not for the value: a last count of 0 is written as a record, too.
  if (value.last_count)
    write_record(out, describe<tfa::TotpEntry>::record, &value);
  else
    ValueCodec<tfa::TotpKey>::write(out, value.totp);
}

}  // namespace schema

/*
 * Makes and checks two kinds of signed text: tickets, as prefix:data:time::signature, and CSRF
 * tokens, as time:signature. A ticket is either built and then signed, or parsed and then
 * verified, and both ways leave the encoded text that the signature covers in fields_. What
 * parse() yields is a mere claim until verify() has returned.
 */
#include "auth-api/ticket.hpp"

#include <charconv>

#include "sys/digest.hpp"
#include "sys/password.hpp"
#include "text/base64.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace auth_api {
namespace {

// "%" too: otherwise the ticket of a user named "%61dmin" would read as one of "admin".
std::string encode(std::string_view text) {
  std::string out;
  for (char c : text) {
    auto byte = static_cast<unsigned char>(c);
    // The colon must go because parse() splits at it: "a:b" becomes "a%3Ab".
    if (byte < 0x20 || byte == ':' || byte == '%' || byte >= 0x7F)
      out += fmt::format("%{:02X}", byte);
    else
      out += c;
  }
  return out;
}

std::string decode(std::string_view text, std::string_view what) {
  std::string out = text::percent_decode(text);
  if (!text::is_utf8(out)) throw Error("invalid ticket, error decoding {}: not UTF-8", what);
  return out;
}

std::string base64(std::string_view bytes) {
  std::string out = text::to_base64(bytes);
  // Where nothing but "=" or nothing at all is found, npos + 1 wraps to 0 and the result is empty.
  out.resize(out.find_last_not_of('=') + 1);
  return out;
}

std::string from_base64(std::string_view text, std::string_view what) {
  // base64() strips the padding, so a signature that still has it is refused.
  auto bytes = text.ends_with('=') ? std::nullopt : text::from_base64(text);
  if (!bytes) throw Error("{}invalid base64", what);
  return *bytes;
}

std::int64_t parse_time(std::string_view text, std::string_view what) {
  auto refuse = [&](std::string_view why) { throw Error("{}{}", what, why); };
  if (text.empty()) refuse("cannot parse integer from empty string");
  // from_chars() knows "-" but not "+", so one plus is dropped: "+5" is 5. "+-5" keeps its plus
  // and is refused as an invalid digit.
  std::string_view digits = text.starts_with('+') && !text.starts_with("+-") ? text.substr(1) : text;
  std::int64_t time = 0;
  auto [end, error] = std::from_chars(digits.begin(), digits.end(), time, 16);
  if (error == std::errc::invalid_argument || end != digits.end()) refuse("invalid digit found in string");
  if (error != std::errc{})
    refuse(text.starts_with('-') ? "number too small to fit in target type" : "number too large to fit in target type");
  return time;
}

// The time may be any number, so nothing is subtracted from it.
void check_age(std::int64_t time, AgeWindow ages, const char* too_new, const char* too_old) {
  std::int64_t now = sys::epoch_i64();
  // Both ends count as valid: with kLoginAge and now at 10000, times from 2800 to 10300 pass.
  if (time > now - ages.min) throw Error("{}", too_new);
  if (time < now - ages.max) throw Error("{}", too_old);
}

constexpr keys::Scheme kCsrfScheme{.digest = "SHA3-256"};

// The user is signed but doesn't stand in the token, so a token shown by another user fails. The
// cast prints a negative time as its 64-bit pattern, without a minus sign.
std::string csrf_data(std::int64_t time, const identity::Userid& user) {
  return fmt::format("{:08X}:{}:", static_cast<std::uint64_t>(time), user.to_string());
}

void check_csrf_token(const keys::Key& secret, const identity::Userid& user, std::string_view token, AgeWindow ages) {
  std::vector<std::string_view> parts = text::split(token, ':');
  if (parts.size() != 2) throw Error("format error - wrong number of parts.");
  std::string signature = from_base64(parts[1], "could not base64 decode csrf signature - ");
  std::int64_t time = parse_time(parts[0], "timestamp format error - ");
  std::string data = csrf_data(time, user);
  // Tokens made before an update are still signed the way they were then.
  if (!secret.verify(signature, data, kCsrfScheme) &&
      !sys::equal_secrets(signature, sys::sha256(data + secret.hmac_secret())))
    throw Error("invalid signature.");
  // Comes after the signature, so only a token that was really signed is called too old or too
  // new.
  check_age(time, ages, "timestamp newer than expected.", "timestamp too old.");
}

}  // namespace

AuthTicket::AuthTicket(std::string prefix, std::string data, std::int64_t time)
    : prefix_(std::move(prefix)), data_(std::move(data)), time_(time) {
  // Prefix "ZEK", data "root@pam" and time 0x5F5E1000 give "ZEK:root@pam:5F5E1000".
  fields_ = fmt::format("{}:{}:{:08X}", encode(prefix_), encode(data_), static_cast<std::uint64_t>(time_));
}

// Prefix and data are decoded and encoded again, but the time goes into fields_ as it was written:
// formatting it anew could change its letters' case or leading zeros, and the signature would no
// longer fit.
AuthTicket AuthTicket::parse(std::string_view text) {
  std::vector<std::string_view> parts = text::split(text, ':');
  AuthTicket ticket;
  ticket.prefix_ = decode(parts[0], "prefix");
  if (parts.size() < 2) throw Error("ticket without data");
  ticket.data_ = decode(parts[1], "data");
  if (parts.size() < 3) throw Error("ticket without timestamp");
  ticket.time_ = parse_time(parts[2], "ticket with bad timestamp: ");
  if (parts.size() < 4) throw Error("ticket without signature");
  // The "::" before the signature shows up as an empty fourth part.
  if (parts.size() < 5 || !parts[3].empty()) throw Error("ticket without signature separator");
  // The parts are views into `text`, so this difference is an offset. The signature runs from
  // there to the end; further colons thus reach the base64 decoder instead of being dropped
  // unnoticed.
  std::size_t signature = static_cast<std::size_t>(parts[4].data() - text.data());
  ticket.signature_ = from_base64(text.substr(signature), "ticket with bad signature: ");
  // Cookies are decoded on their way here, and their data with them; what was signed is the encoded form.
  ticket.fields_ = fmt::format("{}:{}:{}", encode(ticket.prefix_), encode(ticket.data_), parts[2]);
  return ticket;
}

// An empty `bound` isn't the same as none: it still adds a colon, so signer and verifier must
// agree on that too.
static std::string signed_text(std::string text, std::optional<std::string_view> bound) {
  return bound ? text.append(":").append(*bound) : text;
}

std::string AuthTicket::sign(const AuthKeyring& keyring, std::optional<std::string_view> bound) {
  try {
    signature_ = keyring.sign(signed_text(fields_, bound));
  } catch (const Error& error) {
    throw Error("error signing ticket: {}", error.message());
  }
  return fields_ + "::" + base64(*signature_);
}

std::string AuthTicket::verify(const AuthKeyring& keyring, std::string_view prefix,
                               std::optional<std::string_view> bound, AgeWindow ages) const {
  // Keeps a ticket for one purpose from serving another: a "ZEKTERM" ticket is no login, though
  // the same keyring may have signed it.
  if (prefix_ != prefix) throw Error("ticket with invalid prefix");
  // Happens to a ticket that was built here and not signed yet; parse() sets a signature or
  // throws.
  if (!signature_) throw Error("invalid ticket without signature");
  check_age(time_, ages, "invalid ticket - timestamp newer than expected", "invalid ticket - expired");
  if (!keyring.verify(*signature_, signed_text(fields_, bound))) throw Error("ticket with invalid signature");
  return data_;
}

AuthTicket new_terminal_ticket() { return {std::string(kTerminalPrefix), ""}; }

std::string terminal_binding(const identity::Userid& user, std::string_view path, std::uint16_t port) {
  return fmt::format("{}{}{}", user.to_string(), path, port);
}

// User, path and port are in `binding`, not in the ticket, so its data has to be empty.
void verify_terminal_ticket(std::string_view ticket, const AuthKeyring& keyring, std::string_view binding) {
  if (!AuthTicket::parse(ticket).verify(keyring, kTerminalPrefix, binding, kLoginAge).empty())
    throw Error("failed to parse contained ticket data: unexpected ticket data, should be empty");
}

std::string make_csrf_token(const keys::Key& secret, const identity::Userid& user) {
  // Read once, because the time in the token and the time in the signed data must be the same.
  std::int64_t now = sys::epoch_i64();
  return fmt::format("{:08X}:{}", now, base64(secret.sign(csrf_data(now, user), kCsrfScheme)));
}

void verify_csrf_prevention_token(const keys::Key& secret, const identity::Userid& user, std::string_view token,
                                  AgeWindow ages) {
  try {
    check_csrf_token(secret, user, token, ages);
  } catch (const Error& error) {
    throw Error("invalid csrf token - {}", error.message());
  }
}

}  // namespace auth_api

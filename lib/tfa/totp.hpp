// One-time codes that change with the time (RFC 6238), as apps on phones show them. A key is its otpauth URI:
//   TotpKey key = TotpKey::parse("otpauth://totp/Fleet:anna?secret=JBSWY3DPEHPK3PXP");
//   if (key.step_of("123456", now)) …
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "schema/record.hpp"

namespace tfa {

struct TotpKey {
  std::string secret;
  std::optional<std::string> issuer;
  std::string account;
  std::uint8_t digits = 6;
  std::string algorithm = "SHA1";  // or SHA256, SHA512
  std::uint64_t period = 30;       // in seconds

  static TotpKey parse(std::string_view uri);
  std::string to_string() const;

  // The time step in which this is the code: that of `now`, the one before or the one after.
  std::optional<std::uint64_t> step_of(std::string_view code, std::int64_t now) const;

  static constexpr schema::StringSchema text_form() { return {.description = "A totp URI."}; }
};

// Stored as the bare URI until a code was accepted.
struct TotpEntry {
  TotpKey totp;
  std::optional<std::int64_t> last_count;  // the time step of the last code that was accepted; none before is any more

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() { return schema::members<&TotpEntry::totp, &TotpEntry::last_count>; }
};

}  // namespace tfa

template <>
struct schema::ValueCodec<tfa::TotpEntry> {
  static constexpr Schema schema(std::string_view description) { return ValueCodec<std::string>::schema(description); }
  static void read(json::Reader& in, const json::Token& token, tfa::TotpEntry& value);
  static void write(json::Writer& out, const tfa::TotpEntry& value);
};

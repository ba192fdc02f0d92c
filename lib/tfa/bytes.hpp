// Bytes as WebAuthn has them in JSON: base64url. Older files and some browsers also use the standard alphabet, padding,
// or a list of numbers.
#pragma once
#include "schema/codec.hpp"

namespace tfa {

struct Bytes : std::string {};

}  // namespace tfa

template <>
struct schema::ValueCodec<tfa::Bytes> {
  static constexpr Schema schema(std::string_view description) { return ValueCodec<std::string>::schema(description); }
  static void read(json::Reader& in, const json::Token& token, tfa::Bytes& value);
  static void write(json::Writer& out, const tfa::Bytes& value);
};

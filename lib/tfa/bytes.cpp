/*
 * Reads binary values from JSON as base64 text or as a list of numbers, and writes them as
 * base64url text alone.
 */
#include "tfa/bytes.hpp"

#include "text/base64.hpp"

namespace schema {

void ValueCodec<tfa::Bytes>::read(json::Reader& in, const json::Token& token, tfa::Bytes& value) {
  constexpr std::string_view kExpected = "a url-safe base64-encoded string, bytes, or sequence of integers";
  if (token.kind == json::Token::string) {
    auto bytes = text::from_base64_url(token.text);
    // The standard alphabet comes second, for text that the base64url reader refuses.
    if (!bytes) bytes = text::from_base64(token.text);
    // This call must not return, since the next line dereferences the bytes.
    if (!bytes) in.refuse_value(token, kExpected);
    value = {*std::move(bytes)};
  } else if (token.kind == json::Token::array) {
    std::vector<std::uint8_t> list;
    ValueCodec<std::vector<std::uint8_t>>::read(in, token, list);
    value.assign(list.begin(), list.end());
  } else {
    in.refuse_type(token, kExpected);
  }
}

void ValueCodec<tfa::Bytes>::write(json::Writer& out, const tfa::Bytes& value) {
  out.value(std::string_view(text::to_base64_url(value)));
}

}  // namespace schema

// A password or key on its way through the program. It can be read from parameters and files but has no text form: no
// log line, error or answer shows it by accident. Who must hand it on asks for it by name.
#pragma once
#include "schema/record.hpp"

namespace schema {

class Secret {
 public:
  static constexpr bool is_secret = true;

  Secret() = default;
  explicit Secret(std::string text) : text_(std::move(text)) {}
  const std::string& reveal() const { return text_; }

 private:
  std::string text_;
};

template <>
struct ValueCodec<Secret> {
  static constexpr Schema schema(std::string_view description) {
    return {StringSchema{.description = description, .is_secret = true}};
  }
  static void read(json::Reader& in, const json::Token& token, Secret& value) {
    if (token.kind != json::Token::string) throw in.error("invalid type, expected a string");
    value = Secret(std::string(token.text));
  }
  static void write(json::Writer& out, const Secret&) { out.null(); }
};

}  // namespace schema

// What a browser says of itself beside a security key's answer. The key signs it along.
#pragma once
#include "schema/record.hpp"

namespace tfa {

struct ClientData {
  std::optional<std::string> type;  // of WebAuthn only
  std::string challenge, origin;

  static constexpr auto fields() {
    return schema::members<&ClientData::type, &ClientData::challenge, &ClientData::origin>;
  }

  static ClientData parse(std::string_view json) {
    try {
      return schema::read_json<ClientData>(json);
    } catch (const Error& error) {
      throw Error("error parsing client data: {}", error.message());
    }
  }
};

}  // namespace tfa

// What browsers send for a security key.
#pragma once
#include "schema/record.hpp"

namespace tfa {

template <class T>
T read_answer(std::string_view json, std::string_view failure) try {
  return schema::read_json<T>(json);
} catch (const Error& error) {
  throw Error("{}: {}", failure, error.message());
}

// What a browser says of itself beside the key's answer. The key signs it along.
struct ClientData {
  std::optional<std::string> type;  // of WebAuthn only
  std::string challenge, origin;

  static constexpr auto fields() {
    return schema::members<&ClientData::type, &ClientData::challenge, &ClientData::origin>;
  }

  static ClientData parse(std::string_view json) { return read_answer<ClientData>(json, "error parsing client data"); }
};

}  // namespace tfa

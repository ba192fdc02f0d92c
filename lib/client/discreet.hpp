// A cluster is told the API token of another one when a guest moves there, and may repeat it whenever it says
// something. What it was told is remembered as a salted hash, which is enough to find it again.
#pragma once
#include "schema/record.hpp"

namespace client {

struct ToldSecret {
  std::string salt, hash;
  std::uint16_t length = 0;
  std::uint16_t mark = 0;  // tells quickly that a text is not this one, and next to nothing about it

  static ToldSecret of(std::string_view secret);
  bool is(std::string_view text) const;

  static const schema::RecordOf<ToldSecret> record;
};
using ToldSecrets = std::vector<ToldSecret>;

// Puts *** in place of them, also where they are percent-encoded or escaped as in JSON.
std::string hide_secrets(std::string text, const ToldSecrets& secrets);

}  // namespace client

// Sizes as people write them: 512 MiB, 1.5TB, 100.
#pragma once
#include <cstdint>

#include "schema/codec.hpp"

namespace schema {

// Parses the text and drops the result; where parse() throws, the error is thrown again with the
// text quoted.
void verify_byte_size(std::string_view text);

// The order is used in arithmetic: decimal units stand at 1 to 5, and each binary one 5 places
// after its counterpart.
enum class ByteSizeUnit : std::uint8_t { bytes, kb, mb, gb, tb, pb, kib, mib, gib, tib, pib };

struct ByteSize {
  double number = 0;  // never below 0
  ByteSizeUnit unit = ByteSizeUnit::bytes;

  static ByteSize parse(std::string_view text);
  std::string to_string() const;
  double bytes() const;

  static constexpr auto text_form() {
    return StringSchema{
        .description = "Byte size with optional unit (B, KB (base 10), MB, GB, ..., KiB (base 2), MiB, Gib, ...).",
        .min_length = 1,
        .max_length = 64,
        .format = &verify_byte_size};
  }
};

}  // namespace schema

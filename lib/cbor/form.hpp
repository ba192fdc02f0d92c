// How an item begins: three bits of its major type, then its length or value, or one of these bytes.
#pragma once
#include <cstdint>

namespace cbor {

enum class Major : std::uint8_t { kUnsigned, kNegative, kBytes, kText, kArray, kMap, kTag, kOther };

enum First : std::uint8_t {
  kFalse = 0xf4,
  kTrue = 0xf5,
  kNull = 0xf6,
  kUndefined = 0xf7,
  kHalf = 0xf9,
  kSingle = 0xfa,
  kDouble = 0xfb,
  kBreak = 0xff,  // ends what has no length
};

}  // namespace cbor

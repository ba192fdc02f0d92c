#include "cbor/writer.hpp"

#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

#include "cbor/form.hpp"

namespace cbor {
namespace {

// The half-precision number that holds a single-precision one exactly, if any.
std::optional<std::uint16_t> to_half(float value) {
  auto bits = std::bit_cast<std::uint32_t>(value);
  std::uint32_t mantissa = bits & 0x7fffff;
  std::uint32_t sign = bits >> 16 & 0x8000;
  int exponent = static_cast<int>(bits >> 23 & 255) - 127;
  if (exponent == 128) return mantissa ? 0x7e00 : sign | 0x7c00;
  if (bits << 1 == 0) return sign;
  if (exponent > 15 || exponent < -24) return std::nullopt;
  if (exponent >= -14) {
    if (mantissa & 0x1fff) return std::nullopt;
    return sign | static_cast<std::uint32_t>(exponent + 15) << 10 | mantissa >> 13;
  }
  mantissa |= 0x800000;
  int shift = -exponent - 1;
  if (mantissa & ((1U << shift) - 1)) return std::nullopt;
  return sign | mantissa >> shift;
}

template <class Bits>
char* put(char* to, std::uint8_t first, Bits bits) {
  *to = static_cast<char>(first);
  if constexpr (sizeof(Bits) > 1) bits = std::byteswap(bits);
  std::memcpy(to + 1, &bits, sizeof(bits));
  return to + 1 + sizeof(bits);
}

constexpr std::size_t kLongest = 9;  // bytes of a head or a number

char* put_head(char* to, Major major, std::uint64_t value) {
  auto first = static_cast<std::uint8_t>(static_cast<int>(major) << 5);
  if (value < 24) {
    *to = static_cast<char>(first | value);
    return to + 1;
  }
  if (value <= UINT8_MAX) return put(to, first | 24, static_cast<std::uint8_t>(value));
  if (value <= UINT16_MAX) return put(to, first | 25, static_cast<std::uint16_t>(value));
  if (value <= UINT32_MAX) return put(to, first | 26, static_cast<std::uint32_t>(value));
  return put(to, first | 27, value);
}

char* put_number(char* to, double value) {
  if (std::isnan(value)) return put(to, kHalf, std::uint16_t{0x7e00});
  auto single = static_cast<float>(value);
  if (single != value) return put(to, kDouble, std::bit_cast<std::uint64_t>(value));
  if (auto half = to_half(single)) return put(to, kHalf, *half);
  return put(to, kSingle, std::bit_cast<std::uint32_t>(single));
}

void append_head(std::string& out, Major major, std::uint64_t value) {
  char buffer[kLongest];
  out.append(buffer, put_head(buffer, major, value));
}

}  // namespace

void Writer::unsigned_integer(std::uint64_t value) { append_head(out_, Major::kUnsigned, value); }

void Writer::integer(std::int64_t value) {
  auto bits = static_cast<std::uint64_t>(value);
  append_head(out_, value < 0 ? Major::kNegative : Major::kUnsigned, value < 0 ? ~bits : bits);
}

void Writer::number(double value) {
  char buffer[kLongest];
  out_.append(buffer, put_number(buffer, value));
}

void Writer::flag(bool value) { out_ += static_cast<char>(value ? kTrue : kFalse); }
void Writer::null() { out_ += static_cast<char>(kNull); }

void Writer::bytes(std::string_view value) {
  append_head(out_, Major::kBytes, value.size());
  out_ += value;
}

void Writer::text(std::string_view value) {
  append_head(out_, Major::kText, value.size());
  out_ += value;
}

void Writer::array(std::uint64_t size) { append_head(out_, Major::kArray, size); }
void Writer::map(std::uint64_t size) { append_head(out_, Major::kMap, size); }

void Writer::numbers(std::span<const double> values) {
  array(values.size());
  std::size_t before = out_.size();
  out_.resize_and_overwrite(before + kLongest * values.size(), [&](char* start, std::size_t) {
    char* to = start + before;
    for (double value : values) to = put_number(to, value);
    return to - start;
  });
}

}  // namespace cbor

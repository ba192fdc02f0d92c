/*
 * Reads CBOR items from the front of a view and moves past them. head() takes the first byte with
 * the length or value that belongs to it, and the typed readers build on that through expect(),
 * content() and each(). After an exception the view may stand in the middle of an item, so reading
 * can't go on from there.
 */
#include "cbor/reader.hpp"

#include <bit>
#include <cmath>
#include <cstring>

#include "text/error.hpp"

namespace cbor {
namespace {

constexpr int kDeepest = 32;  // levels of arrays, maps and tags

Error ended() { return Error("unexpected end of CBOR item"); }
Error unexpected() { return Error("unexpected type of CBOR item"); }

double from_half(std::uint16_t bits) {
  int exponent = bits >> 10 & 31;
  int mantissa = bits & 1023;
  // Exponent 0 means no implicit leading bit. For 3e00 the exponent is 15 and the mantissa 512:
  // 1536 * 2^-10 is 1.5.
  double value = exponent == 31 ? (mantissa ? NAN : INFINITY)
                 : exponent     ? std::ldexp(1024 + mantissa, exponent - 25)
                                : std::ldexp(mantissa, -24);
  return bits & 0x8000 ? -value : value;
}

void skip_item(Reader& reader, int depth) {
  // The outermost item has depth 0: a number inside 32 arrays passes, inside 33 it is refused.
  if (depth > kDeepest) throw Error("CBOR item nested too deeply");
  Reader::Head head = reader.head();
  switch (head.major) {
    case Major::kBytes:
    case Major::kText:
      reader.content(head);
      return;
    case Major::kMap:
      reader.each(head, [&] {
        skip_item(reader, depth + 1);
        skip_item(reader, depth + 1);
      });
      return;
    case Major::kArray:
      reader.each(head, [&] { skip_item(reader, depth + 1); });
      return;
    case Major::kTag:
      // Tags count as levels too, or a long row of them would recurse without limit.
      skip_item(reader, depth + 1);
      return;
    case Major::kOther:
      // each() and content() take the breaks that end something, so one found here stands where an
      // item is due.
      if (head.first == kBreak) throw unexpected();
      return;
    default:
      return;
  }
}

}  // namespace

template <class Bits>
Bits Reader::take() {
  if (rest_.size() < sizeof(Bits)) throw ended();
  Bits bits;
  std::memcpy(&bits, rest_.data(), sizeof(bits));
  rest_.remove_prefix(sizeof(bits));
  // CBOR is big-endian; the swap presumes a little-endian machine.
  if constexpr (sizeof(Bits) > 1) bits = std::byteswap(bits);
  return bits;
}

void Reader::expect_end() const {
  if (!rest_.empty()) throw Error("unexpected bytes after the CBOR item");
}

Reader::Head Reader::head() {
  auto first = take<std::uint8_t>();
  auto major = static_cast<Major>(first >> 5);
  auto value = [&]() -> std::optional<std::uint64_t> {
    // Codes below 24 are the value itself, and 24 to 27 announce 1, 2, 4 or 8 bytes: 19 03e8 is
    // 1000.
    switch (first & 31) {
      case 24:
        return take<std::uint8_t>();
      case 25:
        return take<std::uint16_t>();
      case 26:
        return take<std::uint32_t>();
      case 27:
        return take<std::uint64_t>();
      case 28:
      case 29:
      case 30:
        throw Error("malformed CBOR item");
      case 31:
        if (major < Major::kBytes || major == Major::kTag) throw Error("malformed CBOR item");
        return std::nullopt;
      default:
        return first & 31;
    }
  };
  return {major, first, value()};
}

Reader::Head Reader::expect(Major major) {
  Head found = head();
  if (found.major != major) throw unexpected();
  return found;
}

bool Reader::take_break() {
  if (rest_.empty()) throw ended();
  bool found = static_cast<std::uint8_t>(rest_[0]) == kBreak;
  if (found) rest_.remove_prefix(1);
  return found;
}

std::string Reader::content(const Head& head) {
  if (!head.value) {  // in pieces that have a size each
    std::string all;
    while (!take_break()) {
      Head piece = expect(head.major);
      // Pieces can't be in pieces again, so content() calls itself one level deep at most.
      if (!piece.value) throw Error("malformed CBOR item");
      all += content(piece);
    }
    return all;
  }
  // Compared with what is left before anything is copied, so a huge claimed length allocates
  // nothing.
  if (*head.value > rest_.size()) throw ended();
  std::string all(rest_.substr(0, *head.value));
  rest_.remove_prefix(*head.value);
  return all;
}

// The value is there: head() refuses this major type without one.
std::uint64_t Reader::unsigned_integer() { return *expect(Major::kUnsigned).value; }
std::string Reader::bytes() { return content(expect(Major::kBytes)); }
std::string Reader::text() { return content(expect(Major::kText)); }

double Reader::Head::number() const {
  switch (first) {
    case kDouble:
      return std::bit_cast<double>(*value);
    case kSingle:
      return std::bit_cast<float>(static_cast<std::uint32_t>(*value));
    case kHalf:
      return from_half(static_cast<std::uint16_t>(*value));
    default:
      throw unexpected();
  }
}

double Reader::number() { return head().number(); }

std::vector<double> Reader::numbers() {
  Head head = expect(Major::kArray);
  std::vector<double> all;
  // The count is only a claim. A number takes at least three bytes, so the rest divided by 3
  // limits what is reserved; an array without a length reserves nothing.
  all.reserve(std::min(head.value.value_or(0), rest_.size() / 3));
  each(head, [&] { all.push_back(number()); });
  return all;
}

void Reader::skip() { skip_item(*this, 0); }

}  // namespace cbor

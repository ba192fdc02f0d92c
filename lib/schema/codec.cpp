/*
 * Reads JSON tokens into scalars and helps the list codec with room and with entries that don't
 * fit. ValueCodec<T>::read() picks the function for the type. How much that function accepts
 * depends on the reader: a lenient form also allows texts for numbers and flags, and a foreign
 * origin allows whole numbers written as floats. Whatever is still unsuitable goes to one of the
 * reader's refuse functions, which end the read.
 */
#include "schema/codec.hpp"

#include <cmath>
#include <limits>

#include "text/number.hpp"

namespace schema {
namespace {

using json::Reader;
using json::Token;

// Used in error messages; an integer type missing here would be reported as f64.
template <class T>
constexpr std::string_view kTypeName = std::same_as<T, std::uint8_t>    ? "u8"
                                       : std::same_as<T, std::uint16_t> ? "u16"
                                       : std::same_as<T, std::uint32_t> ? "u32"
                                       : std::same_as<T, std::uint64_t> ? "u64"
                                       : std::same_as<T, std::int32_t>  ? "i32"
                                       : std::same_as<T, std::int64_t>  ? "i64"
                                                                        : "f64";

// An integer out of range is a wrong value, and so is a text where the form is lenient; other
// tokens are of the wrong type.
[[noreturn]] void refuse_integer(Reader& in, const Token& found, std::string_view type) {
  std::string expected = in.form.lenient ? fmt::format("a {}-ish...", type) : std::string(type);
  bool right_type = found.kind == Token::unsigned_integer || found.kind == Token::signed_integer ||
                    (in.form.lenient && found.kind == Token::string);
  if (right_type) in.refuse_value(found, expected);
  in.refuse_type(found, expected);
}

void read_flag(Reader& in, const Token& token, bool& value) {
  if (token.kind == Token::boolean) {
    value = token.flag;
    return;
  }
  if (!in.form.lenient) in.refuse_type(token, "a boolean");
  switch (token.kind) {
    case Token::unsigned_integer:
      value = token.unsigned_value != 0;
      return;
    case Token::signed_integer:
      value = true;
      return;
    case Token::floating:
      if (!in.origin.foreign) in.refuse_type(token, "a boolean-ish...");
      value = token.number != 0;
      return;
    case Token::null:
      in.refuse_type(token, "a bool-ish...");
    case Token::string:
      if (auto flag = text::to_flag(token.text)) return void(value = *flag);
      in.refuse_value(token, "a boolean-like value");
    default:
      in.refuse_type(token, "a boolean-ish...");
  }
}

// However other systems write a whole number. Only counters are capped: of a guest's id, that would make another guest.
template <class T>
bool read_foreign_integer(const Token& token, T& value) {
  constexpr bool is_counter = sizeof(T) == 8;
  // Other tokens become NaN, which is unequal to itself and so fails the next test.
  double number = token.kind == Token::floating           ? token.number
                  : token.kind == Token::unsigned_integer ? static_cast<double>(token.unsigned_value)
                                                          : std::nan("");
  if (std::trunc(number) != number || number < static_cast<double>(std::numeric_limits<T>::min())) return false;
  // The limit is a power of two because a double can't hold the largest 64-bit integers exactly.
  // 5000000000.0 is refused for a u32, while 1e20 for a u64 becomes 18446744073709551615.
  bool fits = number < std::ldexp(1.0, std::numeric_limits<T>::digits);
  if (fits || is_counter) value = fits ? static_cast<T>(number) : std::numeric_limits<T>::max();
  return fits || is_counter;
}

template <class T>
void read_integer(Reader& in, const Token& token, T& value) {
  // Texts become number tokens first, so "300" for a u8 meets the same range check as 300. A text
  // that is no number stays a text and is refused below.
  Token number = token;
  if (in.form.lenient && token.kind == Token::string) {
    if (auto parsed = text::to_integer(token.text))
      number = Token::of(*parsed);
    else if (auto other = in.origin.foreign ? text::to_number(token.text) : std::nullopt)
      number = Token::of(*other);
  }
  if (number.kind == Token::unsigned_integer && std::in_range<T>(number.unsigned_value)) {
    value = static_cast<T>(number.unsigned_value);
  } else if (number.kind == Token::signed_integer && std::in_range<T>(number.signed_value)) {
    value = static_cast<T>(number.signed_value);
  } else if (!in.origin.foreign || !read_foreign_integer(number, value)) {
    refuse_integer(in, number, kTypeName<T>);
  }
}

// Whether a double holds the integer exactly. The way back must not leave the integer's range.
template <class Integer>
bool survives(Integer integer, double number) {
  // For a u64 the limit is 2^64, which can't be cast back. 18446744073709551615 and
  // 18446744073709551614 both round to it, and only the first, the maximum, passes.
  if (number >= std::ldexp(1.0, std::numeric_limits<Integer>::digits))
    return integer == std::numeric_limits<Integer>::max();
  return static_cast<Integer>(number) == integer;
}

void read_number(Reader& in, const Token& token, double& value) {
  std::string_view expected = in.form.lenient ? "a f64-ish..." : "f64";
  bool exact = true;
  switch (token.kind) {
    case Token::floating:
      value = token.number;
      return;
    case Token::unsigned_integer:
      value = static_cast<double>(token.unsigned_value);
      exact = survives(token.unsigned_value, value);
      break;
    case Token::signed_integer:
      value = static_cast<double>(token.signed_value);
      exact = survives(token.signed_value, value);
      break;
    case Token::string:
      if (!in.form.lenient) in.refuse_type(token, expected);
      if (auto parsed = text::to_number(token.text)) return void(value = *parsed);
      in.refuse_value(token, expected);
    default:
      in.refuse_type(token, in.form.lenient && token.kind == Token::null ? "an f64-ish..." : expected);
  }
  // 9007199254740993 would become 9007199254740992: a lenient reader refuses that unless the text
  // is foreign, while a strict one takes the rounded number.
  if (!exact && in.form.lenient && !in.origin.foreign) in.refuse_value(token, expected);
}

}  // namespace

std::size_t room_for_more(Reader& in, std::size_t size, std::size_t element_size, std::size_t text) {
  constexpr std::size_t kTelling = 64, kMostBytes = 16 << 20;  // what follows may be something else entirely
  const std::size_t text_left = in.rest(), text_read = text - text_left;
  // Room starts at 1 and then grows fourfold, until the list is long enough for an estimate.
  std::size_t room = std::max<std::size_t>(4 * size, 1);
  if (size >= kTelling && text_read > 0) {
    // If 64 elements took 1000 bytes and 9000 are left, 576 more are expected, or 612 with a
    // sixteenth on top, which makes 677 in all. The final 1 keeps the result above size even when
    // no text is left.
    const std::size_t expected = size + size * text_left / text_read * 17 / 16 + 1;
    room = std::min(expected, std::max(room, kMostBytes / element_size));
  }
  // Charges only the growth, and does so before the caller reserves it.
  in.use_memory((room - size) * element_size);
  return room;
}

// Only a Misfit in foreign text is forgiven. Other errors pass through, as does a Misfit once the
// reader has left out 10,000 entries. On false the entry may be half filled, so the caller has to
// remove it.
bool read_entry(Reader& in, const Codec& codec, void* entry) {
  constexpr std::size_t kMost = 10'000;  // each takes longer than one that fits
  const Reader::Place start = in.here();
  const Reader::Form form = in.form;
  try {
    codec.read(in, in.take(), entry);
    return true;
  } catch (const json::Misfit& error) {
    if (!in.origin.foreign || in.left_out.count == kMost) throw;
    if (in.left_out.count++ == 0) in.left_out.reason = error.message();
  }
  // The codec may have stopped deep inside the entry and with another form set, so both are put
  // back before the entry is skipped as a whole.
  in.form = form;
  in.go_back(start);
  in.skip();
  return false;
}

template <class T>
  requires std::integral<T> || std::floating_point<T> || std::same_as<T, std::string> || std::same_as<T, JsonValue>
void ValueCodec<T>::read(Reader& in, const Token& token, T& value) {
  // bool has to come first: it is an integral type too and would otherwise be read as an integer.
  if constexpr (std::same_as<T, bool>) {
    read_flag(in, token, value);
  } else if constexpr (std::integral<T>) {
    read_integer(in, token, value);
  } else if constexpr (std::floating_point<T>) {
    read_number(in, token, value);
  } else if constexpr (std::same_as<T, std::string>) {
    const std::string_view text = in.text_of(token, "a string");
    in.use_memory(text.size());
    value = text;
  } else {
    value = json::read_value(in, token);
  }
}

// The header only declares read(), so a scalar type without a line here would fail to link.
template struct ValueCodec<bool>;
template struct ValueCodec<std::uint8_t>;
template struct ValueCodec<std::uint16_t>;
template struct ValueCodec<std::uint32_t>;
template struct ValueCodec<std::uint64_t>;
template struct ValueCodec<std::int32_t>;
template struct ValueCodec<std::int64_t>;
template struct ValueCodec<double>;
template struct ValueCodec<std::string>;
template struct ValueCodec<JsonValue>;

}  // namespace schema

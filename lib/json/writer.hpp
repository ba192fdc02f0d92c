// Writes JSON text, without blanks.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "json/value.hpp"

namespace json {

class Writer {
 public:
  // Answers have their members sorted by name; stored files and requests keep the order of the record.
  enum class Order { sorted, declared };

  explicit Writer(Order order = Order::sorted) : order(order) {}
  Writer(const Writer&) = delete;

  void null() { raw("null"); }
  void value(bool flag) { raw(flag ? "true" : "false"); }
  void value(std::uint64_t number);
  void value(std::int64_t number);
  void value(double number);  // null where it is not finite
  void value(std::string_view text);
  void value(const JsonValue& tree);

  void begin_object() { begin('{'); }
  void name(std::string_view name);
  void plain_name(std::string_view name);  // one that needs no escapes
  void end_object() { end('}'); }
  void begin_array() { begin('['); }
  void end_array() { end(']'); }

  void raw(std::string_view json);  // a finished value

  std::string_view text() const { return {buffer_.data(), static_cast<std::size_t>(end_ - buffer_.data())}; }
  std::string take_text();  // the writer is done then

  const Order order;

 private:
  void need(std::size_t size);
  void grow(std::size_t size);
  void start(std::size_t size);
  void put(char c) { *end_++ = c; }
  void put(std::string_view text);
  void begin(char bracket);
  void end(char bracket);

  std::string buffer_;  // the text up to end_, then room for more
  char *end_ = buffer_.data(), *limit_ = end_;
  bool comma_ = false;  // due before the next name or value
};

std::string to_text(const JsonValue& value);

// A line for each member and element, two blanks further in for each level: for files that people may look at. The
// first takes JSON text without blanks and keeps its order.
std::string indented(std::string_view json);
std::string to_indented_text(const JsonValue& value);

// The text between double quotes, escaped.
std::string quoted(std::string_view text);

// The fewest digits that read back the same: 1.0, 0.00001, 1e16, 1e-7, and inf, -inf, NaN.
std::string format_double(double value);

// The one form of a value that digests are taken of; refuses null at any depth.
std::string encode_canonical_json(const JsonValue& value);

}  // namespace json

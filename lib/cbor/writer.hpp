// Writes CBOR (RFC 8949), everything in its shortest form and with definite lengths:
//   std::string out;
//   cbor::Writer writer(out);
//   writer.map(1), writer.text("resolution"), writer.integer(60);
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace cbor {

class Writer {
 public:
  explicit Writer(std::string& out) : out_(out) {}

  void integer(std::int64_t value);
  void unsigned_integer(std::uint64_t value);
  void number(double value);  // with 2, 4 or 8 bytes, whatever holds it exactly
  void flag(bool value);
  void null();
  void bytes(std::string_view value);
  void text(std::string_view value);
  void array(std::uint64_t size);  // the elements follow
  void map(std::uint64_t size);    // so many pairs of a key and a value follow

  void numbers(std::span<const double> values);  // an array of them

 private:
  std::string& out_;
};

}  // namespace cbor

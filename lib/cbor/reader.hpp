// Reads CBOR (RFC 8949) item by item, in any well-formed encoding. An Error says what is not as expected:
//   cbor::Reader reader(bytes);
//   reader.each_member([&](std::string_view name) {
//     if (name == "resolution") resolution = reader.unsigned_integer();
//     else reader.skip();
//   });
//   reader.expect_end();
// For small items that are easier to look at as a whole, see cbor/value.hpp.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cbor/form.hpp"

namespace cbor {

class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  std::string_view rest() const { return rest_; }
  void expect_end() const;

  std::uint64_t unsigned_integer();
  double number();  // a floating-point one
  std::string bytes();
  std::string text();
  std::vector<double> numbers();  // an array of them

  // Calls `read` for each element, which must take exactly one item; the same for the members of a map whose keys are
  // texts, with their names.
  void each_element(auto&& read) { each(Major::kArray, read); }
  void each_member(auto&& read) {
    each(Major::kMap, [&] { read(std::string_view(text())); });
  }

  void skip();  // an item of any kind

  // One level below: the head of an item, then what belongs to it.
  struct Head {
    Major major;
    std::uint8_t first;
    std::optional<std::uint64_t> value;  // or the size; none where a break ends the item

    double number() const;
  };
  Head head();
  std::string content(const Head& head);  // of bytes or a text
  void each(const Head& head, auto&& read) {
    for (std::uint64_t i = 0; head.value ? i < *head.value : !take_break(); ++i) read();
  }

 private:
  template <class Bits>
  Bits take();
  Head expect(Major major);
  bool take_break();  // if it comes next
  void each(Major major, auto&& read) { each(expect(major), read); }

  std::string_view rest_;
};

}  // namespace cbor

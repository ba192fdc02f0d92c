// A CBOR item as a tree, for small items such as keys and attestations:
//   cbor::Value key = cbor::parse(bytes);
//   std::string x = key.at(-2).as<cbor::Bytes>();
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "text/error.hpp"

namespace cbor {

struct Value;
struct Member;
struct Bytes : std::string {};
using Array = std::vector<Value>;
using Map = std::vector<Member>;

struct Value {
  std::variant<std::monostate, bool, std::int64_t, double, Bytes, std::string, Array, Map> content;

  template <class T>
  const T& as() const {
    if (const T* value = std::get_if<T>(&content)) return *value;
    throw Error("unexpected type of CBOR item");
  }

  // The member of a map, which has texts or integers as keys; null where there is none.
  const Value* find(std::string_view key) const;
  const Value* find(std::int64_t key) const;
  const Value& at(std::string_view key) const;
  const Value& at(std::int64_t key) const;
};

struct Member {
  Value key, value;
};

Value parse(std::string_view bytes);  // exactly one item
Value take(std::string_view& bytes);  // the first one, which leaves `bytes`

}  // namespace cbor

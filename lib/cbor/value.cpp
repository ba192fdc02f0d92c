#include "cbor/value.hpp"

#include "cbor/reader.hpp"
#include "text/utf8.hpp"

namespace cbor {
namespace {

constexpr int kDeepest = 32;

std::int64_t signed_value(std::uint64_t value) {
  if (value > INT64_MAX) throw Error("too large an integer in CBOR item");
  return static_cast<std::int64_t>(value);
}

Value read(Reader& reader, int depth) {
  if (depth > kDeepest) throw Error("CBOR item nested too deeply");
  Reader::Head head = reader.head();
  switch (head.major) {
    case Major::kUnsigned:
      return {signed_value(*head.value)};
    case Major::kNegative:
      return {-1 - signed_value(*head.value)};
    case Major::kBytes:
      return {Bytes{reader.content(head)}};
    case Major::kText: {
      std::string text = reader.content(head);
      if (!text::is_utf8(text)) throw Error("text of CBOR item is not UTF-8");
      return {std::move(text)};
    }
    case Major::kArray: {
      Array elements;
      reader.each(head, [&] { elements.push_back(read(reader, depth + 1)); });
      return {std::move(elements)};
    }
    case Major::kMap: {
      Map members;
      reader.each(head, [&] {
        Value key = read(reader, depth + 1);
        members.push_back({std::move(key), read(reader, depth + 1)});
      });
      return {std::move(members)};
    }
    case Major::kTag:
      return read(reader, depth + 1);  // it says something about the item after it
    case Major::kOther:
      break;
  }
  switch (head.first) {
    case kFalse:
      return {false};
    case kTrue:
      return {true};
    case kNull:
    case kUndefined:
      return {};
    default:
      return {head.number()};
  }
}

template <class Key>
const Value* find_member(const Value& map, const Key& key) {
  if (const auto* members = std::get_if<Map>(&map.content)) {
    for (const auto& [name, value] : *members)
      if (const auto* found = std::get_if<Key>(&name.content); found && *found == key) return &value;
  }
  return nullptr;
}

}  // namespace

const Value* Value::find(std::string_view key) const { return find_member(*this, std::string(key)); }
const Value* Value::find(std::int64_t key) const { return find_member(*this, key); }

const Value& Value::at(std::string_view key) const {
  if (const Value* value = find(key)) return *value;
  throw Error("missing member '{}' in CBOR item", key);
}
const Value& Value::at(std::int64_t key) const {
  if (const Value* value = find(key)) return *value;
  throw Error("missing member {} in CBOR item", key);
}

Value take(std::string_view& bytes) {
  Reader reader(bytes);
  Value value = read(reader, 0);
  bytes = reader.rest();
  return value;
}

Value parse(std::string_view bytes) {
  Value value = take(bytes);
  Reader(bytes).expect_end();
  return value;
}

}  // namespace cbor

// How each type of value is described, read and written. Records, lists, maps, optional values, enumerations and types
// with a text form are covered here; a new type gets a specialisation of ValueCodec.
#pragma once
#include <array>
#include <concepts>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "json/reader.hpp"
#include "json/writer.hpp"
#include "schema/schema.hpp"

namespace schema {

// Specialised beside each record, enumeration and type with a text form.
template <class T>
struct describe;

struct Record;
template <class T>
struct RecordOf;

// A record may hold its own description: see record.hpp.
template <class T>
  requires std::same_as<const RecordOf<T>, decltype(T::record)>
struct describe<T> {
  static constexpr const RecordOf<T>& record = T::record;
};

template <class T>
concept Described = requires { requires std::same_as<const RecordOf<T>&, decltype((describe<T>::record))>; };

//   static constexpr Schema schema(std::string_view description);
//   static void read(json::Reader&, const json::Token&, T&);      the token is already taken
//   static void write(json::Writer&, const T&);
template <class T>
struct ValueCodec;

enum class Filling : std::uint8_t { unset, empty, filled };

template <class T>
Filling filling_of(const T& value) {
  if constexpr (requires { value.has_value(); })
    return value.has_value() ? Filling::filled : Filling::unset;
  else if constexpr (requires { value.empty(); })
    return value.empty() ? Filling::empty : Filling::filled;
  else
    return Filling::filled;
}

// A codec with its type erased: records are read and written by ordinary functions over tables of these.
struct Codec {
  void (*read)(json::Reader&, const json::Token&, void*);
  // Writes name and value, unless the value is less filled than `least`.
  void (*write_member)(json::Writer&, std::string_view name, const void*, Filling least);
  void (*copy)(const void* from, void* to);
};

template <class T>
inline constexpr Codec codec{[](json::Reader& in, const json::Token& token, void* value) {
                               ValueCodec<T>::read(in, token, *static_cast<T*>(value));
                             },
                             [](json::Writer& out, std::string_view name, const void* member, Filling least) {
                               const T& value = *static_cast<const T*>(member);
                               if (filling_of(value) < least) return;
                               out.plain_name(name);
                               ValueCodec<T>::write(out, value);
                             },
                             [](const void* from, void* to) { *static_cast<T*>(to) = *static_cast<const T*>(from); }};

// The schema of an element or member type: a record has its own, everything else gets one here.
template <class T>
inline constexpr Schema plain_schema = ValueCodec<T>::schema("");
template <class T>
constexpr const Schema* schema_of() {
  if constexpr (Described<T>)
    return &describe<T>::record.schema;
  else
    return &plain_schema<T>;
}

// Scalars. Where the reader is lenient, numbers and flags may also come as texts, and flags as numbers.
template <class T>
  requires std::integral<T> || std::floating_point<T> || std::same_as<T, std::string> || std::same_as<T, JsonValue>
struct ValueCodec<T> {
  static constexpr Schema schema(std::string_view description) {
    if constexpr (std::same_as<T, bool>)
      return {BooleanSchema{description, {}}};
    else if constexpr (std::integral<T>)
      return {IntegerSchema{description, {}, {}, {}}};
    else if constexpr (std::floating_point<T>)
      return {NumberSchema{description, {}, {}, {}}};
    else if constexpr (std::same_as<T, std::string>)
      return {StringSchema{.description = description}};
    else
      return {ObjectSchema{.description = description, .additional_properties = true}};
  }
  static void read(json::Reader& in, const json::Token& token, T& value);
  static void write(json::Writer& out, const T& value) {
    if constexpr (std::same_as<T, bool> || std::floating_point<T> || std::same_as<T, JsonValue>)
      out.value(value);
    else if constexpr (std::same_as<T, std::string>)
      out.value(std::string_view(value));
    else if constexpr (std::signed_integral<T>)
      out.value(static_cast<std::int64_t>(value));
    else
      out.value(static_cast<std::uint64_t>(value));
  }
};

template <class T>
struct ValueCodec<std::optional<T>> {
  static constexpr Schema schema(std::string_view description) { return ValueCodec<T>::schema(description); }
  static void read(json::Reader& in, const json::Token& token, std::optional<T>& value) {
    const bool is_empty =
        in.origin.foreign && std::is_arithmetic_v<T> && token.kind == json::Token::string && token.text.empty();
    if (token.kind == json::Token::null || is_empty) return value.reset();
    ValueCodec<T>::read(in, token, value.emplace());
  }
  static void write(json::Writer& out, const std::optional<T>& value) {
    if (value)
      ValueCodec<T>::write(out, *value);
    else
      out.null();
  }
};

// How many elements a full list should have room for: about as many as the text goes on with, of which `text` bytes
// were left when the list began. Moving large records, and room that nobody uses, cost more than reading them.
std::size_t room_for_more(json::Reader& in, std::size_t size, std::size_t element_size, std::size_t text);

// False where the entry of a list was left out, as it didn't fit.
bool read_entry(json::Reader& in, const Codec& codec, void* entry);

// Adds an empty element. A record is made member by member, not cleared as a whole before.
template <class T>
T& append(std::vector<T>& list) {
  struct New {
    operator T() const { return T{}; }
  };
  if constexpr (std::is_aggregate_v<T>)
    return list.emplace_back(New());
  else
    return list.emplace_back();
}

template <class T>
struct ValueCodec<std::vector<T>> {
  static constexpr Schema schema(std::string_view description) {
    return {ArraySchema{description, schema_of<T>(), {}, {}}};
  }
  static void read(json::Reader& in, const json::Token& token, std::vector<T>& list) {
    if (token.kind != json::Token::array) in.refuse_type(token, "a sequence");
    list.clear();
    const std::size_t text = in.rest(), left_out = in.left_out.count;
    while (in.next_element()) {
      if (list.size() == list.capacity()) list.reserve(room_for_more(in, list.size(), sizeof(T), text));
      if constexpr (!Described<T>)
        ValueCodec<T>::read(in, in.take(), append(list));
      else if (!read_entry(in, codec<T>, &append(list)))
        list.pop_back();
    }
    if (list.empty() && in.left_out.count > left_out) throw json::Misfit(in.left_out.reason);
  }
  static void write(json::Writer& out, const std::vector<T>& list) {
    out.begin_array();
    for (const T& element : list) ValueCodec<T>::write(out, element);
    out.end_array();
  }
};

template <class T>
struct ValueCodec<std::set<T>> {
  static constexpr Schema schema(std::string_view description) {
    return ValueCodec<std::vector<T>>::schema(description);
  }
  static void read(json::Reader& in, const json::Token& token, std::set<T>& set) {
    std::vector<T> list;
    ValueCodec<std::vector<T>>::read(in, token, list);
    set = {std::make_move_iterator(list.begin()), std::make_move_iterator(list.end())};
  }
  static void write(json::Writer& out, const std::set<T>& set) {
    out.begin_array();
    for (const T& element : set) ValueCodec<T>::write(out, element);
    out.end_array();
  }
};

template <class T, std::size_t N>
struct ValueCodec<std::array<T, N>> {
  static constexpr Schema schema(std::string_view description) {
    return {ArraySchema{description, schema_of<T>(), N, N}};
  }
  static void read(json::Reader& in, const json::Token& token, std::array<T, N>& list) {
    const std::string expected = "an array of length " + std::to_string(N);
    if (token.kind != json::Token::array) in.refuse_type(token, expected);
    for (std::size_t i = 0; i < N; ++i) {
      if (!in.next_element()) throw in.error("invalid length " + std::to_string(i) + ", expected " + expected);
      ValueCodec<T>::read(in, in.take(), list[i]);
    }
    in.leave_array(N);
  }
  static void write(json::Writer& out, const std::array<T, N>& list) {
    out.begin_array();
    for (const T& element : list) ValueCodec<T>::write(out, element);
    out.end_array();
  }
};

template <class T>
struct ValueCodec<std::map<std::string, T>> {
  static constexpr const Schema* kValues = []() -> const Schema* {
    if constexpr (std::is_arithmetic_v<T>) return &plain_schema<T>;
    return nullptr;
  }();
  static constexpr Schema schema(std::string_view description) {
    return {ObjectSchema{.description = description, .additional_properties = true, .values = kValues}};
  }
  static void read(json::Reader& in, const json::Token& token, std::map<std::string, T>& map) {
    if (token.kind != json::Token::object) in.refuse_type(token, "a map");
    map.clear();
    std::string_view next;
    while (in.next_member(next)) {
      in.use_memory(json::Memory::kPiece + next.size() + sizeof(T));
      T& value = map.insert_or_assign(std::string(next), T{}).first->second;
      ValueCodec<T>::read(in, in.take(), value);
    }
  }
  static void write(json::Writer& out, const std::map<std::string, T>& map) {
    out.begin_object();
    for (const auto& [name, value] : map) {
      out.name(name);
      ValueCodec<T>::write(out, value);
    }
    out.end_object();
  }
};

// A member beside the record's own that says of which kind the record is.
struct Tag {
  std::string_view name, value;
};

// Passes over the tags, which have told the kind of record already.
void read_record(json::Reader& in, const json::Token& token, const Record& record, void* object,
                 std::span<const Tag> tags = {});
// The tags are in the writer's order and come before the members, or where their names belong.
void write_record(json::Writer& out, const Record& record, const void* object, std::span<const Tag> tags = {});

template <Described T>
struct ValueCodec<T> {
  static void read(json::Reader& in, const json::Token& token, T& value) {
    read_record(in, token, describe<T>::record, &value);
  }
  static void write(json::Writer& out, const T& value) { write_record(out, describe<T>::record, &value); }
};

// Types with a text form of their own have T::parse(text) and to_string(), and T::text_form(), a StringSchema. With
// T::expecting, that text is reported in place of the parser's own error; T::expecting_type is only said of values that
// aren't strings.
template <class T>
concept TextForm = requires(const T& value) {
  { T::parse(std::string_view()) } -> std::same_as<T>;
  { value.to_string() } -> std::convertible_to<std::string_view>;
  { T::text_form() } -> std::same_as<StringSchema>;
};

template <TextForm T>
struct ValueCodec<T> {
  static constexpr Schema schema(std::string_view description) {
    StringSchema text = T::text_form();
    if (!description.empty()) text.description = description;
    return {text};
  }
  static void read(json::Reader& in, const json::Token& token, T& value) {
    std::string_view expected = "a string";
    if constexpr (requires { T::expecting; }) expected = T::expecting;
    if constexpr (requires { T::expecting_type; }) expected = T::expecting_type;
    const std::string_view text = in.text_of(token, expected);
    try {
      value = T::parse(text);
    } catch (const Error& error) {
      if constexpr (requires { T::expecting; }) in.refuse_value(token, expected);
      throw in.quoting_error(error.message());
    }
  }
  static void write(json::Writer& out, const T& value) { out.value(std::string_view(value.to_string())); }
};

// Any described value from and to JSON text and value trees. A text is foreign if another system wrote it.
template <class T>
T read_json(std::string_view text, bool foreign = false) {
  T value{};
  json::Memory memory;
  json::TextReader in(text, {.foreign = foreign, .memory = &memory});
  ValueCodec<T>::read(in, in.take(), value);
  in.finish();
  return value;
}

// A file with secrets: errors tell where they are, and nothing of what the file holds.
template <class T>
T read_secret_json(std::string_view path, std::string_view text) {
  json::TextReader in(text);
  try {
    T value{};
    ValueCodec<T>::read(in, in.take(), value);
    in.finish();
    return value;
  } catch (const Error&) {
    const std::string member = in.member.empty() ? "" : fmt::format(" near `{}`", in.member);
    throw Error("unable to parse '{}'{} at {}", path, member, in.place());
  }
}

template <class T>
T from_value(const JsonValue& tree) {
  T value{};
  json::ValueReader in(tree);
  ValueCodec<T>::read(in, in.take(), value);
  return value;
}

template <class T>
std::string write_json(const T& value, json::Writer::Order order = json::Writer::Order::sorted) {
  json::Writer out(order);
  ValueCodec<T>::write(out, value);
  return out.take_text();
}

template <class T>
JsonValue to_value(const T& value) {
  return json::parse(write_json(value));
}

}  // namespace schema

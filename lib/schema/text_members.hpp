// Members whose value is a text with a structure of its own, and unions told apart by one member.
#pragma once
#include <variant>

#include "schema/codec.hpp"
#include "schema/parse.hpp"
#include "schema/record.hpp"
#include "text/base64.hpp"

namespace schema {

// A record, map, union or list that is written as one text: "node1,fingerprint=AA:BB", "images,rootdir". It is used
// like the value itself.
template <class T>
struct PropertyString : T {
  static void fields() = delete;  // it is no record itself
};
template <class T>
using ListText = PropertyString<std::vector<T>>;

// Of the value's JSON text, whose members have the record's order.
std::string write_property_string(const Schema& schema, std::string_view json);

template <class T>
struct ValueCodec<PropertyString<T>> {
  static constexpr Schema schema(std::string_view description) {
    return {StringSchema{.description = description, .format = PropertyStringFormat{schema_of<T>()}}};
  }
  static void read(json::Reader& in, const json::Token& token, PropertyString<T>& value) {
    const Schema* inner_schema = schema_of<T>();
    if (token.kind != json::Token::string)
      in.refuse_type(token, inner_schema->as<ArraySchema>() ? "a string" : "a property string");
    PropertyReader inner(inner_schema, token.text, {.verified = in.origin.verified, .memory = in.origin.memory});
    try {
      ValueCodec<T>::read(inner, inner.take(), value);
    } catch (const Error& error) {
      throw in.quoting_error(error.message());
    }
  }
  static void write(json::Writer& out, const PropertyString<T>& value) {
    std::string members = write_json(static_cast<const T&>(value), json::Writer::Order::declared);
    out.value(std::string_view(write_property_string(*schema_of<T>(), members)));
  }
};

// Bytes as base64: in the standard alphabet with padding, or in the URL-safe one without. Reading takes both paddings.
template <std::string (*Encode)(std::string_view), std::optional<std::string> (*Decode)(std::string_view)>
struct EncodedBytes {
  std::string bytes;

  static EncodedBytes parse(std::string_view text) {
    if (auto bytes = Decode(text)) return {*std::move(bytes)};
    throw Error("invalid base64");
  }
  std::string to_string() const { return Encode(bytes); }
  static constexpr auto text_form() { return StringSchema{.description = "Bytes in base64."}; }
  bool empty() const { return bytes.empty(); }
};
using Base64 = EncodedBytes<text::to_base64, text::from_base64>;
using Base64Url = EncodedBytes<text::to_base64_url, text::from_base64_url>;

// A record that exists in several kinds, told apart by the text of one member:
//   using FilesystemOptions = std::variant<LvmOptions, ZfsOptions>;
//   template <> struct schema::describe<FilesystemOptions> {
//     static constexpr Union tagged{"FilesystemOptions", "filesystem", std::array{EnumValueEntry{"ext4", "…"}, …}};
//   };
template <std::size_t N>
struct Union {
  std::string_view name, tag;
  std::array<EnumValueEntry, N> kinds;
  std::string_view description = {}, tag_description = {};
};
template <std::size_t N>
Union(const char*, const char*, std::array<EnumValueEntry, N>, const char* = "", const char* = "") -> Union<N>;

template <class T>
concept TaggedUnion = requires { describe<T>::tagged.kinds; };

// Finds the tag among the members, wherever it stands; the reader stays in front of them.
std::size_t read_tag(json::Reader& in, const json::Token& token, std::string_view name, std::string_view tag,
                     std::span<const EnumValueEntry> kinds);

template <TaggedUnion T>
struct ValueCodec<T> {
  static constexpr auto& kUnion = describe<T>::tagged;

  template <std::size_t... I>
  static constexpr auto variants(std::index_sequence<I...>) {
    std::array<OneOfVariant, sizeof...(I)> list{
        OneOfVariant{kUnion.kinds[I].value, schema_of<std::variant_alternative_t<I, T>>()}...};
    std::ranges::sort(list, {}, &OneOfVariant::name);
    return list;
  }
  static constexpr auto kVariants = variants(std::make_index_sequence<std::variant_size_v<T>>());
  static constexpr Schema kTag{
      StringSchema{.description = kUnion.tag_description, .format = std::span<const EnumValueEntry>(kUnion.kinds)}};

  static constexpr Schema schema(std::string_view description) {
    return {OneOfSchema{description.empty() ? kUnion.description : description, {kUnion.tag, false, &kTag}, kVariants}};
  }
  // A kind may be a union itself, told apart by a further member of the same object.
  template <std::size_t N = 0>
  static void read(json::Reader& in, const json::Token& token, T& value, const std::array<Tag, N>& outer = {}) {
    std::size_t kind = read_tag(in, token, kUnion.name, kUnion.tag, kUnion.kinds);
    auto tags = with_tag(outer, kind);
    auto read_kind = [&]<std::size_t K>() {
      using Kind = std::variant_alternative_t<K, T>;
      Kind& alternative = value.template emplace<K>();
      if constexpr (Described<Kind>)
        read_record(in, token, describe<Kind>::record, &alternative, tags);
      else
        ValueCodec<Kind>::read(in, token, alternative, tags);
    };
    [&]<std::size_t... I>(std::index_sequence<I...>) {
      ((I == kind ? read_kind.template operator()<I>() : void()), ...);
    }(std::make_index_sequence<std::variant_size_v<T>>());
  }

  template <std::size_t N = 0>
  static void write(json::Writer& out, const T& value, const std::array<Tag, N>& outer = {}) {
    auto tags = with_tag(outer, value.index());
    std::visit(
        [&]<class Kind>(const Kind& alternative) {
          if constexpr (Described<Kind>) {
            if (out.order == json::Writer::Order::sorted) std::ranges::sort(tags, {}, &Tag::name);
            write_record(out, describe<Kind>::record, &alternative, tags);
          } else {
            ValueCodec<Kind>::write(out, alternative, tags);
          }
        },
        value);
  }

 private:
  template <std::size_t N>
  static std::array<Tag, N + 1> with_tag(const std::array<Tag, N>& outer, std::size_t kind) {
    std::array<Tag, N + 1> tags;
    std::ranges::copy(outer, tags.begin());
    tags[N] = {kUnion.tag, kUnion.kinds[kind].value};
    return tags;
  }
};

}  // namespace schema

// A value of one of several kinds, told apart by their names: {"RSA":{"n":…}}, or "None" where a kind has no data.
//   struct Key : std::variant<EcKey, RsaKey, NoData> {
//     using variant::variant;
//     static constexpr std::array<EnumValueEntry, 3> kinds{{{"EC"}, {"RSA"}, {"None"}}};
//   };
#pragma once
#include <variant>

#include "schema/enumeration.hpp"

namespace schema {

struct NoData {};

// Asks for index() and a kinds table of EnumValueEntry, which keeps a plain std::variant out. The
// codec also uses the nested name variant, which deriving from std::variant brings along.
template <class T>
concept NamedKinds = requires(const T& value) {
  { value.index() } -> std::same_as<std::size_t>;
  requires std::same_as<std::remove_cvref_t<decltype(T::kinds[0])>, EnumValueEntry>;
};

// kinds[i] names alternative i, so the table needs one entry for each alternative, in the same
// order.
template <NamedKinds T>
struct ValueCodec<T> {
  using Variant = typename T::variant;

  static constexpr Schema schema(std::string_view description) {
    return {ObjectSchema{.description = description, .additional_properties = true}};
  }

  static void read(json::Reader& in, const json::Token& token, T& value) {
    const std::size_t kind = enter_word(in, token, T::kinds);
    each_kind([&]<std::size_t I>() {
      if (I != kind) return;
      auto& data = value.template emplace<I>();
      using Data = std::remove_reference_t<decltype(data)>;
      if constexpr (std::same_as<Data, NoData>) {
        // In the form {"None":…} a value follows the name and has to be consumed before
        // leave_word; a bare string has none.
        if (token.kind == json::Token::object) in.skip();
      } else {
        if (token.kind == json::Token::string) in.refuse_type(token, "a variant with data");
        ValueCodec<Data>::read(in, in.take(), data);
      }
    });
    leave_word(in, token);
  }

  static void write(json::Writer& out, const T& value) {
    const std::string_view name = T::kinds[value.index()].value;
    each_kind([&]<std::size_t I>() {
      if (I != value.index()) return;
      using Data = std::variant_alternative_t<I, Variant>;
      if constexpr (std::same_as<Data, NoData>) {
        out.value(name);
      } else {
        out.begin_object();
        out.name(name);
        ValueCodec<Data>::write(out, std::get<I>(value));
        out.end_object();
      }
    });
  }

 private:
  static void each_kind(auto&& use) {
    [&]<std::size_t... I>(std::index_sequence<I...>) {
      (use.template operator()<I>(), ...);
    }(std::make_index_sequence<std::variant_size_v<Variant>>());
  }
};

}  // namespace schema

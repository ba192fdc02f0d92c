// What a text with keys consists of, where it is only passed on. Where the program works with the values, they are
// members of a record in a PropertyString instead.
//   constexpr Layout kRng("source", {{"period", {IntegerSchema{…}}}, {"source", {StringSchema{…}}, true}});
//   StringSchema{.format = PropertyStringFormat{&kRng.schema}}
#pragma once
#include <algorithm>
#include <array>

#include "schema/schema.hpp"

namespace schema {

struct Key {
  std::string_view name;
  Schema schema;
  bool required = false;
  int kinds = -1;  // where several kinds of text share a list: those that have the key
};

// It stays where it is made: the schema points into it.
template <std::size_t N>
struct Layout {
  std::array<Schema, N> values{};
  std::array<SchemaPropertyEntry, N> keys{};
  Schema schema;

  constexpr Layout(std::string_view default_key, const Key (&list)[N], std::string_view description = {},
                   const KeyAliasInfo* alias = nullptr)
      : schema{ObjectSchema{
            .description = description, .properties = keys, .default_key = default_key, .key_alias_info = alias}} {
    take(list, -1);
  }
  constexpr Layout(std::string_view default_key, std::span<const Key> shared_list, int kind)
      : schema{ObjectSchema{.properties = keys, .default_key = default_key}} {
    take(shared_list, kind);
  }
  Layout(const Layout&) = delete;

 private:
  constexpr void take(std::span<const Key> list, int kind) {
    std::size_t count = 0;
    for (const Key& key : list) {
      if (!(key.kinds & kind)) continue;
      values[count] = key.schema;
      keys[count] = {key.name, !key.required, &values[count]};
      ++count;
    }
    std::ranges::sort(keys, {}, &SchemaPropertyEntry::name);
  }
};

}  // namespace schema

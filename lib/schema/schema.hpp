// Every value that crosses an interface is described by a constant schema: parameters, results, configuration entries,
// members of property strings. Schemas are data; defaults in them are documentation, nothing ever fills them in.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "text/regex.hpp"

namespace schema {

struct Schema;

struct EnumValueEntry {
  std::string_view value;
  std::string_view description = {};
};

// A string schema's format: one of these words, a pattern, a structured text, or a function that throws.
struct PropertyStringFormat {
  const Schema* schema;
};
using VerifyFn = void (*)(std::string_view);
using ApiStringFormat =
    std::variant<std::monostate, std::span<const EnumValueEntry>, const text::Regex*, PropertyStringFormat, VerifyFn>;

struct NullSchema {};

struct BooleanSchema {
  std::string_view description;
  std::optional<bool> default_value;
};

struct IntegerSchema {
  std::string_view description;
  std::optional<std::int64_t> default_value, minimum, maximum;
};

struct NumberSchema {
  std::string_view description;
  std::optional<double> default_value, minimum, maximum;
};

struct StringSchema {
  std::string_view description;
  std::optional<std::string_view> default_value;
  std::optional<std::uint64_t> min_length, max_length;  // in characters
  ApiStringFormat format;
  std::string_view type_text;      // shown in help in place of the type's name
  bool skip_format_check = false;  // the words are those known today; others pass
  bool is_secret = false;          // no log shows it
};

struct SchemaPropertyEntry {
  std::string_view name;
  bool optional = false;
  const Schema* schema = nullptr;
  std::uint16_t family = 0;  // not 0: stands for the numbered properties NAME0 to NAME{family-1}
};

// In a property string, a key among `values` stands for two properties: `key_alias` takes the key, `alias` the value.
struct KeyAliasInfo {
  std::string_view key_alias;
  std::span<const EnumValueEntry> values;  // sorted
  std::string_view alias;
};

struct ObjectSchema {
  std::string_view description;
  std::span<const SchemaPropertyEntry> properties;  // sorted by name
  bool additional_properties = false;
  std::string_view default_key;  // of a property string's member that is written without a key
  const KeyAliasInfo* key_alias_info = nullptr;
  const Schema* more = nullptr;    // an object schema whose properties belong to this one too
  const Schema* values = nullptr;  // of further properties in property strings; texts where there is none
};

struct ArraySchema {
  std::string_view description;
  const Schema* items = nullptr;
  std::optional<std::uint64_t> min_length, max_length;
};

// One object that satisfies all members at once.
struct AllOfSchema {
  std::string_view description;
  std::span<const Schema* const> members;
};

struct OneOfVariant {
  std::string_view name;
  const Schema* schema;
};

// The type property's value names the variant; a string variant lets a plain string stand for the whole value.
struct OneOfSchema {
  std::string_view description;
  SchemaPropertyEntry type_property;
  std::span<const OneOfVariant> variants;  // sorted by name
};

struct Schema {
  std::variant<NullSchema, BooleanSchema, IntegerSchema, NumberSchema, StringSchema, ObjectSchema, ArraySchema,
               AllOfSchema, OneOfSchema>
      kind;

  template <class Kind>
  constexpr const Kind* as() const {
    return std::get_if<Kind>(&kind);
  }
  bool is_object_like() const { return as<ObjectSchema>() || as<AllOfSchema>() || as<OneOfSchema>(); }
  std::string_view description() const;
};

// The questions that every object-like schema answers. Another kind of schema in their place is a fault in the
// constant data and stops the program.
const SchemaPropertyEntry* lookup_property(const Schema& schema, std::string_view name);
std::vector<const SchemaPropertyEntry*> iter_properties(const Schema& schema);
bool additional_properties(const Schema& schema);
std::string_view default_key(const Schema& schema);
const KeyAliasInfo* key_alias_info(const Schema& schema);

const Schema* find_one_of_variant(const OneOfSchema& schema, std::string_view name);

}  // namespace schema

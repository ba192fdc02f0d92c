/*
 * Checks JSON values against a schema by visiting the schema's kind with Verify, which calls the
 * function for that kind; arrays, objects and one-of schemas come back to verify_json_value() for
 * their parts. A plain failure is thrown as an Error at once. Objects collect the errors of their
 * members in a ParameterError and throw it at the end, so one call reports several problems with
 * their paths. The check_ functions hold the limits for single values and are used by Verify too.
 */
#include "schema/verify.hpp"

#include <algorithm>
#include <cmath>

#include "schema/enumeration.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace schema {
namespace {

// Both limits are inclusive, and an unset one doesn't limit. A NaN passes, as its comparisons are
// false; check_number_constraints() catches it afterwards.
void check_limits(auto minimum, auto maximum, auto value, auto format) {
  if (minimum && value < *minimum)
    throw Error("value must have a minimum value of {} (got {})", format(*minimum), format(value));
  if (maximum && value > *maximum)
    throw Error("value must have a maximum value of {} (got {})", format(*maximum), format(value));
}

std::string_view shape(const JsonValue& value) {
  return value.is_object() ? "object" : value.is_array() ? "array" : "scalar value";
}

// The length is checked before the elements. The first bad element ends the check, because its
// error is thrown from within the loop under its index: a failure in the third one is reported at
// "[2]".
void verify_array(const ArraySchema& schema, const JsonValue& value) {
  if (!value.is_array()) throw Error("Expected array - got {}.", shape(value));
  check_array_length(schema, value.size());
  for (std::size_t i = 0; i < value.size(); ++i) {
    try {
      verify_json_value(*schema.items, value[i]);
    } catch (const Error& error) {
      ParameterError outer;
      outer.push_error(fmt::format("[{}]", i), error.message());
      outer.throw_if_any();
    }
  }
}

// An object picks its variant by the text of the type property. A bare string has no such property
// and goes to the first variant with a string schema.
void verify_one_of(const OneOfSchema& schema, const JsonValue& value) {
  if (value.is_string()) {
    auto plain =
        std::ranges::find_if(schema.variants, [](const auto& v) { return v.schema->template as<StringSchema>(); });
    if (plain == schema.variants.end()) throw Error("Expected object - got string value.");
    return verify_json_value(*plain->schema, value);
  }
  if (!value.is_object()) throw Error("Expected object - got {}.", shape(value));
  std::string_view type_name = schema.type_property.name;
  auto type = value.find(type_name);
  if (type == value.end()) throw Error("Missing '{}' property", type_name);
  if (!type->is_string()) throw Error("Expected string in '{}'", type_name);
  const auto& name = type->get_ref<const std::string&>();
  const Schema* variant = find_one_of_variant(schema, name);
  if (!variant) throw Error("invalid '{}': {}", type_name, name);
  // A variant that knows the type property itself, or is no object, gets the value as it is. For
  // others the property is removed from a copy first, or it could be refused as an additional
  // property.
  if (!variant->is_object_like() || lookup_property(*variant, type_name)) return verify_json_value(*variant, value);
  JsonValue members = value;
  members.erase(type_name);
  verify_json_value(*variant, members);
}

struct Verify {
  const Schema& schema;
  const JsonValue& value;

  void operator()(const NullSchema&) const {
    if (!value.is_null()) throw Error("Expected Null, but value is not Null.");
  }
  void operator()(const BooleanSchema&) const {
    if (!value.is_boolean()) throw Error("Expected boolean value.");
  }
  void operator()(const IntegerSchema& integer) const {
    // Unsigned numbers count as integers here, so one above INT64_MAX must be refused before the
    // conversion: 9223372036854775808 would turn negative and then be compared with the limits.
    if (!value.is_number_integer() || (value.is_number_unsigned() && value.get<std::uint64_t>() > INT64_MAX))
      throw Error("Expected integer value.");
    check_integer_constraints(integer, value.get<std::int64_t>());
  }
  void operator()(const NumberSchema& number) const {
    if (!value.is_number()) throw Error("Expected number value.");
    check_number_constraints(number, value.get<double>());
  }
  void operator()(const StringSchema& string) const {
    if (!value.is_string()) throw Error("Expected string value.");
    check_string_constraints(string, value.get_ref<const std::string&>());
  }
  // The whole schema is passed on instead of the visited kind, since verify_json_object() looks
  // properties up through the Schema.
  void operator()(const ObjectSchema&) const { verify_json_object(schema, value); }
  void operator()(const AllOfSchema&) const { verify_json_object(schema, value); }
  void operator()(const ArraySchema& array) const { verify_array(array, value); }
  void operator()(const OneOfSchema& one_of) const { verify_one_of(one_of, value); }
};

// One overload for each kind of format a string schema can have; std::monostate stands for no
// format and accepts any text.
struct CheckFormat {
  std::string_view text;

  void operator()(std::monostate) const {}
  void operator()(std::span<const EnumValueEntry> words) const {
    if (std::ranges::find(words, text, &EnumValueEntry::value) == words.end())
      throw Error("value '{}' is not defined in the enumeration. Expected {}.", text, one_of(words));
  }
  // The pointer is followed without a check, so a schema with a pattern must not hold null.
  void operator()(const text::Regex* pattern) const {
    if (!pattern->matches(text)) throw Error("value does not match the regex pattern");
  }
  void operator()(PropertyStringFormat inner) const { verify_text_by_schema(*inner.schema, text); }
  void operator()(VerifyFn verify) const { verify(text); }
};

}  // namespace

void verify_json_value(const Schema& schema, const JsonValue& value) { std::visit(Verify{schema, value}, schema.kind); }

// Runs in two passes: the first goes through the given members and checks them or refuses unknown
// names, the second looks for required properties that weren't given. An error in a member doesn't
// stop either pass.
void verify_json_object(const Schema& schema, const JsonValue& value) {
  if (!value.is_object()) throw Error("Expected object - got {}.", shape(value));
  ParameterError errors;
  bool others_allowed = additional_properties(schema);
  for (const auto& [key, member] : value.items()) {
    if (const SchemaPropertyEntry* property = lookup_property(schema, key)) {
      try {
        verify_json_value(*property->schema, member);
      } catch (const Error& error) {
        // The key becomes a prefix, so errors from a nested object keep their own paths below it.
        errors.add_errors_with_prefix(key, error);
      }
    } else if (!others_allowed) {
      errors.push_error(key, "schema does not allow additional properties");
    }
  }
  for (const SchemaPropertyEntry* property : iter_properties(schema)) {
    if (property->optional) continue;
    auto member = value.find(property->name);
    // For a required property, null is as good as absent. An optional one that is null has just
    // its schema to satisfy.
    if (member == value.end() || member->is_null())
      errors.push_error(std::string(property->name), "property is missing and it is not optional");
  }
  errors.throw_if_any();
}

// Lengths are in characters, not bytes. The minimum counts the trimmed text, the maximum the
// whole: " a " has length 1 for the minimum and 3 for the maximum. The format is checked last, on
// the untrimmed text.
void check_string_constraints(const StringSchema& schema, std::string_view text) {
  if (schema.min_length || schema.max_length) {
    // Blanks around a text don't make it longer: no file keeps them.
    if (schema.min_length && text::count_characters(text::trim(text)) < *schema.min_length)
      throw Error("value must be at least {} characters long", *schema.min_length);
    if (schema.max_length && text::count_characters(text) > *schema.max_length)
      throw Error("value may only be {} characters long", *schema.max_length);
  }
  if (!schema.skip_format_check) std::visit(CheckFormat{text}, schema.format);
}

// Catches Error alone; other exceptions, such as a failed allocation, still reach the caller.
bool fits(const StringSchema& schema, std::string_view text) {
  try {
    check_string_constraints(schema, text);
    return true;
  } catch (const Error&) {
    return false;
  }
}

void check_integer_constraints(const IntegerSchema& schema, std::int64_t value) {
  check_limits(schema.minimum, schema.maximum, value, [](std::int64_t v) { return v; });
}

// Infinity breaks a limit on its side first and gets that message; without one, the check for
// finite numbers refuses it.
void check_number_constraints(const NumberSchema& schema, double value) {
  check_limits(schema.minimum, schema.maximum, value, text::format_number);
  if (!std::isfinite(value)) throw Error("number must be finite");  // texts can say "inf", but JSON has no such number
}

// verify_array() calls this before it looks at the elements. Both bounds are inclusive, and with
// no bounds set an empty array passes.
void check_array_length(const ArraySchema& schema, std::size_t length) {
  if (schema.min_length && length < *schema.min_length)
    throw Error("array must contain at least {} elements", *schema.min_length);
  if (schema.max_length && length > *schema.max_length)
    throw Error("array may only contain {} elements", *schema.max_length);
}

}  // namespace schema

/*
 * Answers questions about a schema tree: which property a name stands for, which properties there
 * are, and what the whole lets through. Most functions recurse through all-of and one-of schemas
 * down to objects, and an object can pass a search on to a further schema in `more`. The entries
 * they return point into the tree, so they last no longer than it does. A lookup that meets an
 * unsuitable kind of schema ends the program.
 */
#include "schema/schema.hpp"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <set>

#include "schema/family.hpp"
#include "text/complain.hpp"

namespace schema {
namespace {

// Aborts instead of throwing, so callers that catch Error do not get past a schema that is built
// wrongly.
[[noreturn]] void stop(std::string_view message) {
  text::complain("{}", message);
  std::abort();
}

constexpr std::string_view kBadAllOf = "non-object-schema in `AllOfSchema`";
constexpr std::string_view kBadOneOf = "non-object-schema in `OneOfSchema`";

void require_object_like(const Schema& schema, std::string_view message) {
  if (!schema.is_object_like()) stop(message);
}

// A binary search, so the properties must be sorted by name; FieldTable sorts them for records.
const SchemaPropertyEntry* find(std::span<const SchemaPropertyEntry> properties, std::string_view name) {
  auto found = std::ranges::lower_bound(properties, name, {}, &SchemaPropertyEntry::name);
  return found != properties.end() && found->name == name ? &*found : nullptr;
}

void append_properties(const Schema& schema, std::vector<const SchemaPropertyEntry*>& out) {
  if (const auto* object = schema.as<ObjectSchema>()) {
    out.reserve(out.size() + object->properties.size());
    for (const SchemaPropertyEntry& property : object->properties) out.push_back(&property);
    if (object->more) append_properties(*object->more, out);
  } else if (const auto* all_of = schema.as<AllOfSchema>()) {
    for (const Schema* member : all_of->members) append_properties(*member, out);
  } else if (const auto* one_of = schema.as<OneOfSchema>()) {
    // Variants may share property names, and the first one met is kept. Variants with {path, size}
    // and {path, pool} give the type property, path, size, pool. All-of members are listed without
    // such a filter.
    std::set<std::string_view> seen{one_of->type_property.name};
    out.push_back(&one_of->type_property);
    for (const OneOfVariant& variant : one_of->variants) {
      if (variant.schema->as<StringSchema>()) continue;
      require_object_like(*variant.schema, kBadOneOf);
      std::vector<const SchemaPropertyEntry*> inner;
      append_properties(*variant.schema, inner);
      std::ranges::copy_if(inner, std::back_inserter(out),
                           [&](const SchemaPropertyEntry* property) { return seen.insert(property->name).second; });
    }
  }
}

}  // namespace

std::string_view Schema::description() const {
  return std::visit(
      [](const auto& any) -> std::string_view {
        if constexpr (requires { any.description; }) return any.description;
        return {};
      },
      kind);
}

const SchemaPropertyEntry* lookup_property(const Schema& schema, std::string_view name) {
  if (const auto* object = schema.as<ObjectSchema>()) {
    // The bare prefix of a family is not a property, so an exact match counts only if its family
    // size is zero. With a family "net" of size 4, "net3" finds the family's entry, while "net"
    // and "net4" are passed on to `more`.
    if (const SchemaPropertyEntry* exact = find(object->properties, name); exact && !exact->family) return exact;
    if (auto numbered = split_numbered(name))
      if (const SchemaPropertyEntry* family = find(object->properties, numbered->prefix))
        if (numbered->index < family->family) return family;
    return object->more ? lookup_property(*object->more, name) : nullptr;
  }
  if (const auto* all_of = schema.as<AllOfSchema>()) {
    // The first member that knows the name wins, so the order of the members matters where two of
    // them share a property.
    for (const Schema* member : all_of->members) {
      require_object_like(*member, kBadAllOf);
      if (const SchemaPropertyEntry* found = lookup_property(*member, name)) return found;
    }
    return nullptr;
  }
  const auto* one_of = schema.as<OneOfSchema>();
  if (!one_of) stop("object schema expected");
  if (name == one_of->type_property.name) return &one_of->type_property;
  for (const OneOfVariant& variant : one_of->variants) {
    // A variant that is a plain string has no properties, and looking into it would end in the
    // stop above.
    if (variant.schema->as<StringSchema>()) continue;
    require_object_like(*variant.schema, kBadOneOf);
    if (const SchemaPropertyEntry* found = lookup_property(*variant.schema, name)) return found;
  }
  return nullptr;
}

std::vector<const SchemaPropertyEntry*> iter_properties(const Schema& schema) {
  std::vector<const SchemaPropertyEntry*> out;
  append_properties(schema, out);
  return out;
}

// One member or variant that lets further properties through is enough for the whole. For an
// object its own flag decides and `more` is not asked. Other kinds give false instead of aborting.
bool additional_properties(const Schema& schema) {
  if (const auto* object = schema.as<ObjectSchema>()) return object->additional_properties;
  if (const auto* all_of = schema.as<AllOfSchema>())
    return std::ranges::any_of(all_of->members, [](const Schema* member) { return additional_properties(*member); });
  const auto* one_of = schema.as<OneOfSchema>();
  return one_of && std::ranges::any_of(one_of->variants, [](const OneOfVariant& variant) {
           return !variant.schema->as<StringSchema>() && additional_properties(*variant.schema);
         });
}

// In an all-of schema the first member with a non-empty key decides; a one-of schema has none.
std::string_view default_key(const Schema& schema) {
  if (const auto* object = schema.as<ObjectSchema>()) return object->default_key;
  if (const auto* all_of = schema.as<AllOfSchema>())
    for (const Schema* member : all_of->members)
      if (std::string_view key = default_key(*member); !key.empty()) return key;
  return {};
}

// Unlike default_key, this does not look into the members of an all-of schema.
const KeyAliasInfo* key_alias_info(const Schema& schema) {
  const auto* object = schema.as<ObjectSchema>();
  return object ? object->key_alias_info : nullptr;
}

// Needs the variants sorted by name; an unknown name gives null.
const Schema* find_one_of_variant(const OneOfSchema& schema, std::string_view name) {
  auto found = std::ranges::lower_bound(schema.variants, name, {}, &OneOfVariant::name);
  return found != schema.variants.end() && found->name == name ? found->schema : nullptr;
}

}  // namespace schema

/*
 * Converts between text with one "key: value" per line and a flat JSON object, guided by an object
 * schema. Reading takes the leading comment block as the description and then lets add_entry()
 * check one line after the other. Writing verifies the object before it produces text.
 * keep_comments() needs no schema: it merges two texts by the words before the first colon.
 */
#include "simple-config/simple_config.hpp"

#include <map>

#include "json/writer.hpp"
#include "schema/parse.hpp"
#include "schema/verify.hpp"
#include "text/utf8.hpp"

namespace simple_config {
namespace {

constexpr std::string_view kDescription = "description";

void require_object_schema(const schema::Schema& schema) {
  if (!schema.as<schema::ObjectSchema>() && !schema.as<schema::AllOfSchema>())
    throw Error("invalid schema for config, must be an object schema");
}

void add_entry(JsonValue& object, const schema::Schema& schema, std::string_view line) {
  // Only the first colon counts, so "proxy: host:80" keeps "host:80" as its value. The key isn't
  // trimmed at its end: "a : 1" has the key "a " with a blank.
  std::size_t colon = line.find(':');
  if (colon == line.npos) throw Error("missing colon to separate key from value");
  std::string_view key = line.substr(0, colon);
  std::string_view value = text::trim_start(line.substr(colon + 1));
  if (key.empty()) throw Error("empty key not allowed");
  if (const schema::SchemaPropertyEntry* property = schema::lookup_property(schema, key)) {
    // Assignment lets the last of several lines with the same key win.
    object[key] = schema::parse_simple_value(*property->schema, value);
  } else if (schema::additional_properties(schema)) {
    object[key] = value;
  } else {
    throw Error("invalid key '{}' and schema does not allow additional properties", key);
  }
}

std::string value_text(const std::string& key, const JsonValue& value) {
  if (value.is_array()) throw Error("arrays are not supported in config files");
  if (value.is_object()) throw Error("complex objects are not supported in config files");
  if (!value.is_string()) return json::to_text(value);
  const auto& text = value.get_ref<const std::string&>();
  // A newline would start another entry when the text is read again, as in "a\nport: 1".
  if (text::has_control_character(text)) throw Error("value for {} contains control characters", key);
  return std::string(text::trim(text));
}

}  // namespace

JsonValue parse_simple_config(const schema::Schema& schema, std::string_view text) {
  require_object_schema(schema);
  std::vector<std::string_view> lines = text::split_lines(text);
  JsonValue object = JsonValue::object();
  std::size_t number = 0;
  std::string description;
  // Stops at the first line without a leading #, even an empty one, so comments further down don't
  // join the description. Each line gets its newline back: "# one" and "#" give " one\n\n".
  for (; number < lines.size() && lines[number].starts_with('#'); ++number)
    description.append(lines[number].substr(1)).append("\n");
  if (!description.empty()) object[kDescription] = std::move(description);
  for (; number < lines.size(); ++number) {
    std::string_view line = text::trim(lines[number]);
    if (line.empty() || line.starts_with('#')) continue;
    try {
      add_entry(object, schema, line);
    } catch (const Error& error) {
      throw Error("line {}: {}", number, error.message());
    }
  }
  return object;
}

std::string write_simple_config(const schema::Schema& schema, const JsonValue& object) {
  require_object_schema(schema);
  schema::verify_json_object(schema, object);
  std::string out;
  if (auto description = object.find(kDescription); description != object.end() && description->is_string())
    for (std::string_view line : text::split_lines(description->get_ref<const std::string&>()))
      out.append("#").append(line).append("\n");
  for (const auto& [key, value] : object.items()) {
    if (key == kDescription || value.is_null()) continue;
    out.append(key).append(": ").append(value_text(key, value)).append("\n");
  }
  return out;
}

std::string keep_comments(std::string_view old_text, std::string_view new_text) {
  std::map<std::string_view, std::string_view> entries;
  // Where a key occurs twice, emplace keeps the first line.
  for (std::string_view line : text::split_lines(new_text)) entries.emplace(line.substr(0, line.find(':')), line);
  std::string out;
  for (std::string_view line : text::split_lines(old_text)) {
    const std::string_view words = text::trim(line);
    if (words.empty() || words.starts_with('#'))
      out.append(line).append("\n");
    else if (const auto entry = entries.extract(words.substr(0, words.find(':'))))
      out.append(entry.mapped()).append("\n");
  }
  // What no old line claimed is new and goes to the end, sorted by key.
  for (const auto& [_, line] : entries) out.append(line).append("\n");
  return out;
}

}  // namespace simple_config

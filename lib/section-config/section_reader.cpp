/*
 * Turns section text into the tokens that a json::Reader hands out, and writes objects back as
 * such text. next_section() has to return true before the tokens of a section are taken: it cuts
 * the text into lines, gathers the header and the properties, and lets end_section() sort and
 * check them. take(), next_member() and next_element() then walk the sorted list with one shared
 * cursor, next_. The writer verifies an object by the same plugin schemas and refuses ids and
 * values that would break the line format.
 */
#include "section-config/section_reader.hpp"

#include <algorithm>
#include <optional>
#include <tuple>

#include "json/writer.hpp"
#include "schema/parse.hpp"
#include "schema/verify.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace section_config {
namespace {

using json::Token;

// The result refers into the span itself, not to a copy: kind() relies on that when it subtracts
// the start of the span from plugin_.
const SectionConfigPlugin& find_plugin(std::span<const SectionConfigPlugin> plugins, std::string_view type_name) {
  auto found = std::ranges::find(plugins, type_name, &SectionConfigPlugin::type_name);
  if (found == plugins.end()) throw Error("unknown section type '{}'", type_name);
  return *found;
}

// The id has to satisfy the schema of the id property, so each plugin's schema must declare a
// property of that name.
void check_id(const SectionConfigPlugin& plugin, std::string_view id) {
  try {
    schema::parse_simple_token(*schema::lookup_property(*plugin.properties, plugin.id_property)->schema, id);
  } catch (const Error& error) {
    throw Error("syntax error in section identifier: {}", error.message());
  }
}

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

struct KeyAndValue {
  std::string_view key, value;
};

// White space, the key, one more white space, the value.
std::optional<KeyAndValue> split_property(std::string_view line) {
  std::string_view from_key = text::trim_start(line);
  // Nothing was trimmed, so the line isn't indented and can't be a property.
  if (from_key.size() == line.size()) return std::nullopt;
  for (std::string_view rest = from_key; !rest.empty();) {
    // Measured before the next character is taken, so the white space stays out of the key however
    // many bytes it has. In an indented "port 80" the size is 4 when the blank is met, and the
    // value is "80"; a bare "port" never meets one and gives nullopt.
    std::size_t key_size = from_key.size() - rest.size();
    if (text::is_white_space(text::take_character(rest)))
      return KeyAndValue{from_key.substr(0, key_size), text::trim(rest)};
  }
  return std::nullopt;
}

void append_property(std::string& out, std::string_view id, std::string_view key, const JsonValue& value) {
  if (value.is_null()) return;
  if (value.is_object()) throw Error("got unsupported type in section '{}' key '{}'", id, key);
  if (value.is_array()) {
    // One line per element under the same key, which add_property() reads back as a list. An empty
    // array leaves no line.
    for (const JsonValue& element : value) append_property(out, id, key, element);
    return;
  }
  std::string text = value.is_string() ? value.get<std::string>() : json::to_text(value);
  // A newline in here would end the line early, and what follows it would be read as a line of its
  // own.
  if (text::has_control_character(text) || text::has_control_character(key))
    throw Error("detected unexpected control character in section '{}' key '{}'", id, key);
  out.append("\t").append(key).append(" ").append(text::trim(text)).append("\n");
}

}  // namespace

bool SectionReader::next_section() {
  try {
    std::string_view line;
    do {
      if (!take_line(line)) return false;
    } while (text::trim(line).empty());
    // The header is passed on untrimmed: begin_section() wants a letter in the first column, so an
    // indented line can't start a section.
    begin_section(line);
    while (take_line(line) && !text::trim(line).empty()) add_property(line);
    end_section();
    return true;
  } catch (const Error& error) {
    // line_ is the line taken last; for a duplicate, end_section() first sets it to the repeated
    // line.
    throw Error("parsing {} failed: line {} - {}", text::quoted(file_name_), line_, error.message());
  }
}

bool SectionReader::take_line(std::string_view& line) {
  if (rest_.empty()) return false;
  ++line_;
  std::size_t end = rest_.find('\n');
  line = rest_.substr(0, end);
  rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 1);
  // A carriage return is part of the line end only where a newline follows it.
  if (end != rest_.npos && line.ends_with('\r')) line.remove_suffix(1);
  return true;
}

void SectionReader::begin_section(std::string_view header) {
  std::size_t colon = header.find(':');
  if (!is_letter(header[0]) || colon == header.npos) throw Error("syntax error (expected header)");
  plugin_ = &find_plugin(plugins_, text::trim(header.substr(0, colon)));
  // The first colon splits the header, so an id may contain further ones if its schema allows
  // them.
  id_ = text::trim(header.substr(colon + 1));
  check_id(*plugin_, id_);
  properties_.clear();
  // Entered with the line of the header, so a single-valued property of the same name in the body
  // is reported as the duplicate.
  if (!plugin_->type_key.empty())
    properties_.push_back({plugin_->type_key, line_, false, Token::of(plugin_->type_name)});
}

void SectionReader::add_property(std::string_view line) {
  auto entry = split_property(line);
  if (!entry) throw Error("syntax error (expected section properties)");
  const schema::SchemaPropertyEntry* property = schema::lookup_property(*plugin_->properties, entry->key);
  if (!property) {
    if (!schema::additional_properties(*plugin_->properties)) throw Error("unknown property '{}'", entry->key);
    properties_.push_back({entry->key, line_, false, Token::of(entry->value)});
    return;
  }
  // A list is written as one line per element, so each line is checked by the schema of the items,
  // not by that of the array.
  const auto* list = property->schema->as<schema::ArraySchema>();
  try {
    Token value = schema::parse_simple_token(list ? *list->items : *property->schema, entry->value);
    properties_.push_back({entry->key, line_, list != nullptr, value});
  } catch (const Error& error) {
    throw Error("property '{}': {}", entry->key, error.message());
  }
}

void SectionReader::end_section() {
  // The id in the header wins: lines in the body that name the id property are dropped before the
  // search for duplicates.
  std::erase_if(properties_, [&](const Property& property) { return property.name == plugin_->id_property; });
  properties_.push_back({plugin_->id_property, line_, false, Token::of(id_)});
  // The sort isn't stable, so the line is part of the key: it keeps the elements of a list in the
  // order of the file. Sorting by name also brings duplicates together and is what the binary
  // search below needs.
  std::ranges::sort(properties_, {}, [](const Property& property) { return std::tie(property.name, property.line); });
  auto twice = std::ranges::adjacent_find(
      properties_, [](const Property& a, const Property& b) { return a.name == b.name && !b.is_list; });
  if (twice != properties_.end()) {
    line_ = twice[1].line;
    throw Error("duplicate property '{}'", twice->name);
  }
  for (const schema::SchemaPropertyEntry* property : schema::iter_properties(*plugin_->properties))
    if (!property->optional && !std::ranges::binary_search(properties_, property->name, {}, &Property::name))
      throw Error("property '{}' is missing and it is not optional.", property->name);
  next_ = 0;
  entered_ = false;
  list_ = {};
}

Token SectionReader::take() {
  if (!std::exchange(entered_, true)) return Token::start(Token::object);
  const Property& property = properties_[next_];
  // The first call for a list only opens the array and leaves next_ alone; the second finds list_
  // set and returns the first element. A list with elements 1 and 2 thus takes three calls: array
  // start, 1, 2.
  if (property.is_list && std::exchange(list_, property.name) != property.name) return Token::start(Token::array);
  ++next_;
  return property.value;
}

bool SectionReader::next_member(std::string_view& name) {
  if (next_ == properties_.size()) return false;
  name = properties_[next_].name;
  return true;
}

bool SectionReader::next_element() { return next_ < properties_.size() && properties_[next_].name == list_; }

// Whoever wants a fixed number of elements may stop early; what is left must not pass for the next
// member.
void SectionReader::leave_array(std::size_t taken) {
  if (next_element()) throw Error("invalid length {}, expected fewer elements in array", taken + 1);
}

void SectionWriter::add(std::size_t kind, std::string_view id, const JsonValue& properties) {
  try {
    const SectionConfigPlugin* plugin = &plugins_[kind];
    // Here kind only tells which member holds the type name; the plugin used from now on is the
    // one found by that name.
    if (!plugin->type_key.empty())
      plugin = &find_plugin(plugins_, properties.at(plugin->type_key).get_ref<const std::string&>());
    check_id(*plugin, id);
    if (text::has_control_character(id)) throw Error("detected unexpected control character in section ID.");
    // The reader trims the id, so one with blanks around it would come back changed.
    if (text::trim(id) != id) throw Error("the ID '{}' has blanks around it", id);
    try {
      schema::verify_json_object(*plugin->properties, properties);
    } catch (const Error& error) {
      throw Error("verify section '{}' failed - {}", id, error.message());
    }
    // next_section() ends a section at an empty line, so one has to stand between two sections.
    if (!out.empty()) out += '\n';
    out.append(plugin->type_name).append(": ").append(id).append("\n");
    for (const auto& [name, value] : properties.items())
      if (name != plugin->id_property && name != plugin->type_key) append_property(out, id, name, value);
  } catch (const Error& error) {
    throw Error("writing {} failed: {}", text::quoted(file_name_), error.message());
  }
}

}  // namespace section_config

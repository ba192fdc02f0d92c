/*
 * Turns records and lists into their one-text form and finds the tag of a tagged union.
 * write_property_string() walks the JSON text of a record in the order it arrives and hands each
 * value to scalar_text(); lists go through join_list(), and the two call each other for nested
 * values. read_tag() works on the reading side and yields the index of the kind, so that the
 * caller can choose the variant before it reads the members.
 */
#include "schema/text_members.hpp"

#include "schema/enumeration.hpp"
#include "text/number.hpp"

namespace schema {
namespace {

std::string join_list(const JsonValue& elements);

// with_key tells property_text() whether a name stands in front of the value. An array is joined
// first and then treated as a single text.
std::string scalar_text(const JsonValue& value, bool with_key) {
  if (value.is_string()) return property_text(value.get_ref<const std::string&>(), with_key);
  if (value.is_number_float()) return text::format_number(value.get<double>());
  if (value.is_array()) return property_text(join_list(value), with_key);
  return json::to_text(value);
}

std::string join_list(const JsonValue& elements) {
  std::vector<std::string> texts;
  for (const JsonValue& element : elements)  // the reader knows no quotes here
    texts.push_back(element.is_string() ? element.get<std::string>() : scalar_text(element, true));
  // One element with a blank, comma or semicolon switches the whole list to NUL ends: "a b" and
  // "c" become "a b\0c\0", while "a" and "c" become "a,c".
  bool needs_nul = std::ranges::any_of(
      texts, [](const std::string& text) { return text.find_first_of("\t\n\f\r ,;") != text.npos; });
  if (!needs_nul) return fmt::to_string(fmt::join(texts, ","));
  std::string out;
  for (const std::string& text : texts) out.append(text).push_back('\0');
  return out;
}

}  // namespace

std::string write_property_string(const Schema& schema, std::string_view json) {
  if (schema.as<ArraySchema>()) return join_list(json::parse(json));
  std::string out;
  // Empty if the schema has no default key; then each member is written with its name.
  std::string_view key_left_out = default_key(schema);
  json::TextReader in(json);
  in.take();
  std::string_view name;
  while (in.next_member(name)) {
    bool with_key = key_left_out.empty() || name != key_left_out;
    if (!out.empty()) out += ',';
    if (with_key) out.append(name).append("=");
    out += scalar_text(json::read_value(in, in.take()), with_key);
  }
  return out;
}

std::size_t read_tag(json::Reader& in, const json::Token& token, std::string_view name, std::string_view tag,
                     std::span<const EnumValueEntry> kinds) {
  if (token.kind == json::Token::array) {  // the tag comes first, the record's members follow by position
    if (!in.next_element()) throw in.error(fmt::format("missing field `{}`", tag));
    return read_word(in, in.take(), kinds);
  }
  if (token.kind != json::Token::object) in.refuse_type(token, fmt::format("internally tagged enum {}", name));
  // The search runs on a clone, so the members are still unread in the caller's reader. It goes on
  // after a hit, since a second tag further back must be refused.
  auto ahead = in.clone();
  std::optional<std::size_t> found;
  std::string_view member;
  while (ahead->next_member(member)) {
    if (member != tag) {
      ahead->skip();
      continue;
    }
    if (found) throw ahead->error(fmt::format("duplicate field `{}`", tag));
    json::Token value = ahead->take();
    if (value.kind != json::Token::string) ahead->refuse_type(value, "variant identifier");
    found = read_word(*ahead, value, kinds);
  }
  if (!found) throw ahead->error(fmt::format("missing field `{}`", tag));
  return *found;
}

}  // namespace schema

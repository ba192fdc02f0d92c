/*
 * Splits property strings and lists into views of the text, and quotes values for the way back.
 * PropertySplitter knows only the syntax; PropertyEntries drives one, adds what the schema says
 * about keys, and can make two entries out of one.
 */
#include "schema/property_string.hpp"

#include <algorithm>

#include "text/error.hpp"
#include "text/utf8.hpp"

namespace schema {

bool PropertySplitter::next() {
  if (rest_.empty()) return false;
  key.reset();
  std::size_t end = std::min(rest_.find(','), rest_.size()), start = 0;
  // An equals sign counts only before the first comma, and not in an entry that begins with a
  // quote: "a=b" in quotes is one value without a key.
  if (std::size_t equals = rest_.substr(0, end).find('='); equals != rest_.npos && !rest_.starts_with('"')) {
    key = rest_.substr(0, equals);
    start = equals + 1;
  }
  if (rest_.substr(start).starts_with('"')) {
    take_quoted(rest_.substr(start + 1));
  } else {
    value = rest_.substr(start, end - start);
    // A trailing comma leaves rest_ empty, so a, yields one entry, while a,,b yields an empty one
    // in the middle.
    rest_.remove_prefix(std::min(end + 1, rest_.size()));
  }
  return true;
}

// The text starts behind the opening quote. Without a backslash the value stays a view of it;
// otherwise it is rebuilt in unescaped_: x\"y",z=1 gives x"y and leaves z=1.
void PropertySplitter::take_quoted(std::string_view text) {
  std::size_t end = text.find_first_of("\"\\");
  if (end == text.npos) throw Error("unexpected end of string");
  if (text[end] == '"') {
    value = text.substr(0, end);
  } else {
    std::string out(text.substr(0, end));
    for (;; ++end) {
      if (end >= text.size()) throw Error("unexpected end of string");
      if (text[end] == '"') break;
      if (text[end] != '\\') {
        out += text[end];
        continue;
      }
      if (++end == text.size()) throw Error("unexpected end of string");
      char escaped = text[end];
      if (escaped != '"' && escaped != '\\' && escaped != 'n') throw Error("unsupported escape sequence");
      out += escaped == 'n' ? '\n' : escaped;
    }
    unescaped_ = std::move(out);
    value = unescaped_;
  }
  std::string_view after = text.substr(end + 1);
  if (!after.empty() && after[0] != ',') throw Error("garbage after quoted string");
  rest_ = after.empty() ? after : after.substr(1);
}

PropertyEntries::PropertyEntries(const Schema& schema, std::string_view text) : schema_(&schema), splitter_(text) {
  const auto* one_of = schema.as<OneOfSchema>();
  if (!one_of) return;
  tag_ = &one_of->type_property;
  // This is a separate pass because the tag may stand behind entries that need its kind. It walks
  // the whole text, so a syntax error anywhere is thrown here. An unknown kind leaves the one-of
  // schema in place.
  for (PropertySplitter entries(text); entries.next();)
    if (entries.key == tag_->name)
      if (const Schema* kind = find_one_of_variant(*one_of, entries.value); kind && kind->is_object_like())
        schema_ = kind;
}

void PropertyEntries::find_property() { property = tag_ && key == tag_->name ? tag_ : lookup_property(*schema_, key); }

bool PropertyEntries::next() {
  if (const KeyAliasInfo* alias = std::exchange(pending_alias_, nullptr)) {
    key = alias->alias;
    value = splitter_.value;
    find_property();
    return true;
  }
  if (!splitter_.next()) return false;
  value = splitter_.value;
  if (splitter_.key) {
    key = *splitter_.key;
    const KeyAliasInfo* alias = key_alias_info(*schema_);
    // If x is among these values, x=1 comes out as key_alias with the value x and, on the next
    // call, as alias with the value 1. The search needs them sorted.
    if (alias && std::ranges::binary_search(alias->values, key, {}, &EnumValueEntry::value)) {
      value = key;
      key = alias->key_alias;
      pending_alias_ = alias;
    }
  } else {
    key = default_key(*schema_);
    if (key.empty()) throw Error("value without key, but schema does not define a default key");
  }
  find_property();
  return true;
}

std::vector<std::string_view> split_list(std::string_view text) {
  // The NUL needs its length given, or string_view would take that literal as empty.
  std::string_view separators =
      text.find('\0') == text.npos ? std::string_view("\t\n\f\r ,;") : std::string_view("\0", 1);
  return text::split_words(text, separators);
}

std::string property_text(std::string_view value, bool with_key) {
  bool is_plain = value.find_first_of("\n\"\\,") == value.npos && text::trim(value) == value;
  // With a key, a=b may stay bare, because k=a=b splits at its first equals sign. Without one, a
  // would be read as the key, and an empty value would leave nothing to read.
  if (is_plain && (with_key || (!value.empty() && value.find('=') == value.npos))) return std::string(value);
  std::string out = "\"";
  for (char c : value) {
    if (c == '"' || c == '\\') out += '\\';
    if (c == '\n') {
      out += "\\n";
    } else {
      out += c;
    }
  }
  return out + '"';
}

}  // namespace schema

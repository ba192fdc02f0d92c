// Structured values as one text: "node1,fingerprint=AA:BB", "images;rootdir".
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "schema/schema.hpp"

namespace schema {

// Takes the entries of a property string off its front, one by one. Nothing is trimmed; a value may stand in double
// quotes with the escapes \" \\ \n. Key and value live as long as the text, or, where `value` had escapes, until the
// next step.
class PropertySplitter {
 public:
  explicit PropertySplitter(std::string_view text) : rest_(text) {}

  std::optional<std::string_view> key;
  std::string_view value;

  bool next();

 private:
  void take_quoted(std::string_view text);

  std::string_view rest_;
  std::string unescaped_;
};

// The same entries seen through their schema: the default key and the key alias are put in. Of a record that exists in
// several kinds, the schema is that of the kind which the text names.
class PropertyEntries {
 public:
  PropertyEntries(const Schema& schema, std::string_view text);

  std::string_view key, value;
  const SchemaPropertyEntry* property = nullptr;  // null for a key that the schema does not know

  const Schema* schema() const { return schema_; }

  bool next();

 private:
  void find_property();

  const Schema* schema_;
  const SchemaPropertyEntry* tag_ = nullptr;  // names the kind
  PropertySplitter splitter_;
  const KeyAliasInfo* pending_alias_ = nullptr;  // the value of the last entry is still to come
};

// The elements of a list text: separated by any run of , ; blank, tab, line feed, form feed, carriage return; where the
// text contains a NUL character, by NUL only.
std::vector<std::string_view> split_list(std::string_view text);

// A text as the value of an entry or as an element: quoted where it would otherwise be read as something else.
std::string property_text(std::string_view value, bool with_key);

}  // namespace schema

// Texts become values by their schemas: parameters of requests, entries of configuration files, command-line options.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "json/reader.hpp"
#include "json/value.hpp"
#include "schema/parameter_error.hpp"
#include "schema/property_string.hpp"
#include "schema/schema.hpp"

namespace schema {

// One text as a boolean, number or string that satisfies the schema; the token refers to the text.
json::Token parse_simple_token(const Schema& schema, std::string_view text);
JsonValue parse_simple_value(const Schema& schema, std::string_view text);

// Builds one object from parameters in the order they came; throws a ParameterError with all problems. A repeated key
// is one more element of an array, and an error anywhere else.
using TextPairs = std::vector<std::pair<std::string, std::string>>;
JsonValue parse_query_parameters(const Schema& schema, const TextPairs& pairs, bool test_required);

// A property string or list text as a value.
JsonValue property_string_to_value(const Schema& schema, std::string_view text);

// Reads a property string, a list text or a scalar by its schema, for the same codecs that read JSON. The text must
// outlive the reader.
class PropertyReader final : public json::Reader {
 public:
  // Without a schema the value is the text itself.
  PropertyReader(const Schema* schema, std::string_view text, const json::Origin& from = {})
      : Reader(from), schema_(schema), text_(text) {}

  json::Token take() override;
  bool next_member(std::string_view& name) override;
  bool next_element() override;
  void leave_array(std::size_t taken) override;
  std::unique_ptr<json::Reader> clone() const override { return std::make_unique<PropertyReader>(*this); }

 private:
  const Schema* schema_;
  std::string_view text_;
  std::optional<PropertyEntries> entries_;
  const ArraySchema* list_ = nullptr;
  std::vector<std::string_view> pieces_;
  std::size_t next_piece_ = 0;
};

}  // namespace schema

// Checks values against their schemas; an Error says what is wrong, a ParameterError all that is wrong with an object.
#pragma once
#include <string_view>

#include "json/value.hpp"
#include "schema/parameter_error.hpp"
#include "schema/schema.hpp"

namespace schema {

void verify_json_value(const Schema& schema, const JsonValue& value);

// Checks an object's members. A one-of schema is taken as the union of its variants here, as the parameters of API
// methods are; verify_json_value() selects the variant.
void verify_json_object(const Schema& schema, const JsonValue& value);

void check_string_constraints(const StringSchema& schema, std::string_view text);
bool fits(const StringSchema& schema, std::string_view text);  // where nobody asks why not
void check_integer_constraints(const IntegerSchema& schema, std::int64_t value);
void check_number_constraints(const NumberSchema& schema, double value);
void check_array_length(const ArraySchema& schema, std::size_t length);

// Checks a property string or list text member by member and reports every problem at once.
void verify_text_by_schema(const Schema& schema, std::string_view text);

}  // namespace schema

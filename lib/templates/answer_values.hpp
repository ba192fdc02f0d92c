// Values as the expressions of installers' answers see them. What doesn't fit is an error.
#pragma once
#include "templates/template.hpp"

namespace templates::answers {

inline const JsonValue kUndefined(JsonValue::value_t::discarded);

bool is_undefined(const JsonValue& value);
bool is_given(Arguments arguments, std::size_t i);  // whether an argument that may be missing is there
bool is_true(const JsonValue& value);

[[noreturn]] void refuse(std::string_view what, const JsonValue& value);  // "VALUE WHAT"

std::string text_of(const JsonValue& value);
std::int64_t integer(const JsonValue& value);
double number(const JsonValue& value);
std::int64_t whole_part(double value);

std::vector<std::string> characters(std::string_view text);
JsonValue elements(const JsonValue& value);  // what a loop goes through: characters, elements or names of members
JsonValue join(const JsonValue& list, const std::string& separator);

// As std::string::find(), but also quick where many places look nearly right.
std::size_t find_part(std::string_view text, std::string_view part, std::size_t start = 0);

// Sizes of results.
std::size_t times(std::size_t size, std::size_t count);
std::size_t size_of_list(Arguments arguments);  // where each character becomes a value

}  // namespace templates::answers

// What the expressions of installers' answers can do; only for the sources of this folder. The names are the operators
// as they are written, filters ("lower"), methods (".split"), tests ("is defined") and functions ("range(").
#pragma once
#include "templates/template.hpp"

namespace templates {

extern const Language kAnswers;

using Functions = std::map<std::string_view, Function>;
Functions answer_operators();
Functions answer_text_functions();  // filters and methods of texts

// "%02d-%s": a filter and an operator.
JsonValue format(Arguments arguments);
std::size_t size_of_formatted(Arguments arguments);

}  // namespace templates

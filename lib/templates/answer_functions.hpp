// What the expressions of installers' answers can do; only for the sources of this folder. The names are the operators
// as they are written, filters ("lower"), methods (".split"), tests ("is defined") and functions ("range(").
#pragma once
#include "templates/template.hpp"

namespace templates {

extern const Language kAnswers;

}  // namespace templates

// What the expressions of pages can do; only for the sources of this folder.
#pragma once
#include "templates/template.hpp"

namespace templates {

extern const Language kPages;

}  // namespace templates

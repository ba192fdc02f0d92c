// The notation of pages: {{name}}, {{{unescaped}}}, {{#if a}}…{{else}}…{{/if}}, {{#each list}}…{{/each}}.
#pragma once
#include <string_view>

#include "templates/template.hpp"

namespace templates {

// Knows the blocks if, unless, each, with and raw, the functions lookup, log, eq, ne, gt, gte, lt, lte, and, or, not
// and len, and parts: {{#*inline "name"}}…{{/inline}} defines one for what follows, {{> name value}} puts it there.
Template parse_page(std::string_view page);

}  // namespace templates

// The notation of installers' answers, a part of what Jinja knows:
//   {{ dmi.system["serial-number"] | lower }}.example.com
//   {% if node > 9 %}…{% elif node %}…{% else %}…{% endif %}, {% for x in list %}…{% else %}…{% endfor %}
//   {% set rack = node // 40 %}, {# a remark #}, {% raw %}…{% endraw %}, and {%- … -%} without the blanks around.
// A name that doesn't exist prints nothing, but asking for its members is an error. Flags print as true and false;
// lists and objects can't be printed. Nothing is escaped, and no other file or template can be reached.
#pragma once
#include <string_view>

#include "templates/template.hpp"

namespace templates {

Template parse_answer(std::string_view text);

}  // namespace templates

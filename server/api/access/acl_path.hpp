#pragma once
#include "schema/schema.hpp"

namespace api {

// Whether the path leads somewhere in this system is another question: access_control::check_acl_path() answers it.
inline constinit const text::Regex acl_path_pattern(R"(^(?:/|(?:/(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))+)$)");
inline constexpr schema::StringSchema kAclPathSchema{
    .description = "Access control path.", .min_length = 1, .max_length = 128, .format = &acl_path_pattern};

}  // namespace api

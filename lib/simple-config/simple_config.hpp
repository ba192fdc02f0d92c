// Files of one flat record: a line "key: value" for each member. Lines that begin with # are comments; those at the
// very top are the member `description`.
#pragma once
#include <string>
#include <string_view>

#include "schema/codec.hpp"

namespace simple_config {

// An object, its values checked one by one; whether all that is needed is there shows when a record is made of it.
JsonValue parse_simple_config(const schema::Schema& schema, std::string_view text);

// Verifies the whole object first. Blanks around values are dropped.
std::string write_simple_config(const schema::Schema& schema, const JsonValue& object);

// The new text of a file that people edit: comments and empty lines of the old one stay where they are, and each entry
// where it was.
std::string keep_comments(std::string_view old_text, std::string_view new_text);

}  // namespace simple_config

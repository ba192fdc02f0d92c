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

}  // namespace simple_config

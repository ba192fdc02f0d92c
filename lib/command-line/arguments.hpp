// The words behind a command become the parameters of its method.
#pragma once
#include "command-line/command.hpp"
#include "schema/parse.hpp"

namespace command_line {

struct ParsedOptions {
  schema::TextPairs pairs;
  std::vector<std::string> rest;  // what is no option
};

// Takes --name value, --name=value, the same with one dash, and flags without a value; "--" ends the options. What is
// wrong with them goes to `errors`.
ParsedOptions parse_option_list(const std::vector<std::string>& words, const schema::Schema& parameters,
                                schema::ParameterError& errors);

// Throws all that is wrong with the words.
JsonValue parse_command_line_options(const CliCommandSpec& command, const std::vector<std::string>& words);

// The property of a positional argument, which must exist.
const schema::SchemaPropertyEntry& positional_property(const CliCommandSpec& command, std::string_view name);

}  // namespace command_line

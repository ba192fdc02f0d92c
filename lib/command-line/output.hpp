// Prints what an API method returned: as a table for people or as JSON.
//
//   struct ListRemotes : OutputParameters {…};
//   format_and_print_result(result, *method.returns, get_output_format(parameters), table_options_from_env());
#pragma once
#include "command-line/table.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace command_line {

enum class OutputFormat : std::uint8_t { text, json, json_pretty };
constexpr auto words(OutputFormat) {
  return schema::enumeration({{"text", "plain text output"},
                              {"json", "single-line json formatted output"},
                              {"json-pretty", "pretty-printed json output"}});
}

// Of commands that print a result.
struct OutputParameters {
  std::optional<OutputFormat> output_format;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&OutputParameters::output_format>("Output format.")};
  }
};

// What the command was asked for, else what QUORVEX_OUTPUT_FORMAT says, whatever that is, else "text".
std::string get_output_format(const OutputParameters& parameters = {});

// Tables that fit the terminal and its characters.
TextTableOptions default_table_options();

// The same, without borders or header where QUORVEX_OUTPUT_NO_BORDER or QUORVEX_OUTPUT_NO_HEADER exist.
TextTableOptions table_options_from_env();

// What can't be shown is reported on standard error.
void format_and_print_result(const JsonValue& value, const schema::Schema& schema, std::string_view format,
                             const TextTableOptions& options);

// The table of an object, with a row for each property, or of a list of objects.
std::string result_as_text(const JsonValue& value, const schema::Schema& schema, const TextTableOptions& options);

// To standard output; throws where that is impossible. Only what is printed as it is can control the terminal.
void print_out(std::string_view text);
void print_as_is(std::string_view text);

}  // namespace command_line

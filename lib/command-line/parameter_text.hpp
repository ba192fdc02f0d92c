// How help and documentation describe one parameter.
#pragma once
#include <string>
#include <string_view>

#include "schema/schema.hpp"

namespace command_line {

enum class UsageFormat : std::uint8_t {
  kShort,  // the usage line
  kLong,   // and the parameters
  kFull,   // and what the command does
  kRst,    // all of it as reStructuredText
};

enum class ParamLabelStyle : std::uint8_t { kConfigKey, kSubKey, kOptionFlag, kPositionalArg };

std::string schema_type_text(const schema::Schema& schema);
std::string default_text(const schema::Schema& schema);  // empty where there is none

std::string property_description_text(std::string_view name, const schema::Schema& schema, ParamLabelStyle style,
                                      UsageFormat format);

// Breaks paragraphs, which empty lines separate, into lines of about the same length.
std::string wrap_description(std::string_view text, std::string_view first_indent, std::string_view indent,
                             std::size_t width);

}  // namespace command_line

// Usage, help and documentation of commands, made from the schemas of their parameters.
#pragma once
#include "command-line/command.hpp"
#include "command-line/parameter_text.hpp"

namespace command_line {

// The prefix is what stands before the command's own words. Without a line feed at the end.
std::string generate_usage_text(std::string_view prefix, const CliCommandSpec& command, UsageFormat format,
                                const std::vector<std::string_view>& unlisted_options = {});
std::string generate_nested_usage_text(std::string_view prefix, const CliCommandGroup& group, UsageFormat format);
std::string generate_usage_text(std::string_view prefix, const CliCommandNode& node, UsageFormat format,
                                const std::vector<std::string_view>& unlisted_options = {});

}  // namespace command_line

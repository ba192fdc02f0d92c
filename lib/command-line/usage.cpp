/*
 * Builds the usage of a command or a whole tree as one text. For a command, a single pass over its
 * parameters fills both the usage line and the descriptions, and the format then decides how much
 * of that is returned. For a group, the nested variant and the one for nodes call each other until
 * they reach commands, with the prefix growing by a name at each level.
 */
#include "command-line/usage.hpp"

#include <fmt/ranges.h>

#include "command-line/arguments.hpp"

namespace command_line {

using namespace schema;

// With a required `src`, an optional `dst` and a required option `mode`, the line is the prefix,
// `<src> [<dst>] --mode`, the type of `mode`, and `[OPTIONS]` if there are optional ones too.
std::string generate_usage_text(std::string_view prefix, const CliCommandSpec& command, UsageFormat format,
                                const std::vector<std::string_view>& unlisted_options) {
  std::string line(prefix);
  std::vector<std::string> arguments, options;
  for (const std::string_view name : command.positional) {
    const SchemaPropertyEntry& property = positional_property(command, name);
    std::string word = fmt::format("<{}>", name);
    // Doubled braces are literal ones: an optional array `files` becomes `<files>`, then
    // `{<files>}`, then `[{<files>}]`.
    if (property.schema->as<ArraySchema>()) word = fmt::format("{{{}}}", word);
    if (property.optional) word = fmt::format("[{}]", word);
    line += " " + word;
    arguments.push_back(property_description_text(name, *property.schema, ParamLabelStyle::kPositionalArg, format));
  }

  const auto is_among = [](std::string_view name, const auto& names) { return std::ranges::count(names, name) > 0; };
  auto properties = iter_properties(*command.method->parameters);
  // Options are listed by name, while positional ones keep the order in which they are typed.
  std::ranges::sort(properties, {}, &SchemaPropertyEntry::name);
  for (const SchemaPropertyEntry* property : properties) {
    // Positional ones have been described above; fixed and unlisted ones don't appear at all, even
    // if they are required.
    if (is_among(property->name, command.positional) || is_among(property->name, unlisted_options) ||
        command.fixed.contains(property->name))
      continue;
    if (!property->optional) line += fmt::format(" --{} {}", property->name, schema_type_text(*property->schema));
    (property->optional ? options : arguments)
        .push_back(property_description_text(property->name, *property->schema, ParamLabelStyle::kOptionFlag, format));
  }
  if (!options.empty()) line += " [OPTIONS]";

  std::string text = format == UsageFormat::kRst ? fmt::format("``{}``", line) : line;
  if (format == UsageFormat::kShort) return text;
  if (format != UsageFormat::kLong) text.append("\n\n").append(command.method->description);
  if (!arguments.empty()) text += fmt::format("\n\n{}", fmt::join(arguments, "\n\n"));
  if (!options.empty()) text += fmt::format("\n\nOptional parameters:\n\n{}", fmt::join(options, "\n"));
  return text;
}

std::string generate_nested_usage_text(std::string_view prefix, const CliCommandGroup& group, UsageFormat format) {
  const std::string_view separator = format == UsageFormat::kRst    ? "\n\n----\n\n"
                                     : format == UsageFormat::kLong ? "\n\n"
                                                                    : "\n";
  std::vector<std::string> members;
  // The group's unlisted options reach only the commands directly in it.
  for (const auto& [name, member] : group.commands)
    members.push_back(generate_usage_text(fmt::format("{}{}{}", prefix, prefix.empty() ? "" : " ", name), member,
                                          format, group.unlisted_options));
  return fmt::format("{}", fmt::join(members, separator));
}

// A group ignores `unlisted_options` here and applies its own list.
std::string generate_usage_text(std::string_view prefix, const CliCommandNode& node, UsageFormat format,
                                const std::vector<std::string_view>& unlisted_options) {
  return node.group() ? generate_nested_usage_text(prefix, *node.group(), format)
                      : generate_usage_text(prefix, *node.command(), format, unlisted_options);
}

}  // namespace command_line

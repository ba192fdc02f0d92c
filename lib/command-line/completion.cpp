/*
 * Works out what the last word of a shell line may become and prints the choices, one to a line.
 * The line is cut at the cursor and split into words, and complete_node goes down the command tree
 * by them until it meets a command. There complete_command uses up the positional words, reads the
 * finished options and completes either a value or an option's name. What has been set on the way
 * gathers in a GivenParameters map, which hides used options and is handed to a command's own
 * completers.
 */
#include "command-line/completion.hpp"

#include "command-line/arguments.hpp"
#include "command-line/output.hpp"
#include "command-line/shell_words.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace command_line {

using namespace schema;

namespace {

using Words = std::span<const std::string>;  // the last one is being typed
using Candidates = std::vector<std::string>;

Candidates starting_with(std::string_view word, Candidates candidates) {
  std::erase_if(candidates, [&](const std::string& candidate) { return !candidate.starts_with(word); });
  return candidates;
}

Candidates names_of(const CliCommandGroup& group) {
  Candidates names;
  for (const auto& [name, member] : group.commands) names.push_back(name);
  return names;
}

// A completer that the command has for this property wins over the schema. Booleans are matched in
// lower case, so "Y" offers "yes". A list completes by the schema of its items, and a property
// without known words offers nothing.
Candidates complete_value(const CliCommandSpec& command, const SchemaPropertyEntry& property, std::string_view word,
                          const GivenParameters& given) {
  if (const auto own = command.completions.find(property.name); own != command.completions.end())
    return starting_with(word, own->second(word, given));
  if (property.schema->as<BooleanSchema>())
    return starting_with(text::to_lower(word), {"0", "1", "yes", "no", "true", "false", "on", "off"});
  const auto* list = property.schema->as<ArraySchema>();
  const auto* string = (list ? list->items : property.schema)->as<StringSchema>();
  const auto* words = string ? std::get_if<std::span<const EnumValueEntry>>(&string->format) : nullptr;
  Candidates values;
  if (words)
    for (const EnumValueEntry& known : *words) values.emplace_back(known.value);
  return starting_with(word, std::move(values));
}

Candidates complete_option_name(const CliCommandSpec& command, std::string_view word, const GivenParameters& given) {
  Candidates names;
  for (const SchemaPropertyEntry* property : iter_properties(*command.method->parameters))
    if (!given.contains(property->name) &&
        std::ranges::find(command.positional, property->name) == command.positional.end())
      names.push_back(fmt::format("--{}", property->name));
  return starting_with(word, std::move(names));
}

Candidates complete_command(const CliCommandSpec& command, Words words) {
  const Schema& parameters = *command.method->parameters;
  GivenParameters given(command.fixed.begin(), command.fixed.end());
  // A list takes every word up to one with a leading dash, as name moves on only for other kinds.
  // With a required id and an optional node, the words "5" and "--x" set id to 5 and leave the
  // loop at "--x". A required positional takes even a word with a dash.
  for (auto name = command.positional.begin(); name != command.positional.end() && !words.empty();) {
    const SchemaPropertyEntry& property = positional_property(command, *name);
    const bool takes_all = property.schema->as<ArraySchema>();
    if ((property.optional || takes_all) && words[0].starts_with('-')) break;
    if (!takes_all) given.insert_or_assign(std::string(*name++), words[0]);
    if (words.size() == 1) return complete_value(command, property, words[0], given);
    words = words.subspan(1);
  }
  if (words.empty()) return {};

  const std::string& word = words.back();
  const std::vector<std::string> before(words.begin(), words.end() - 1);
  ParameterError ignored;
  // Errors are dropped, since a line still being typed may be incomplete. Lists stay out of given,
  // so complete_option_name goes on offering them for another use.
  for (auto& [name, value] : parse_option_list(before, parameters, ignored).pairs)
    if (const auto* property = lookup_property(parameters, name); property && !property->schema->as<ArraySchema>())
      given.insert_or_assign(std::move(name), std::move(value));
  // Behind "--format", the word "js" is completed as a value, while a word with a leading dash
  // begins another option. The size test keeps a bare "--" from counting as a name.
  const bool is_value =
      !word.starts_with('-') && !before.empty() && before.back().size() > 2 && before.back().starts_with("--");
  if (!is_value) return complete_option_name(command, word, given);
  const auto* property = lookup_property(parameters, std::string_view(before.back()).substr(2));
  return property ? complete_value(command, *property, word, given) : Candidates();
}

Candidates complete_node(const CliCommandNode& node, Words typed) {
  if (node.command()) return complete_command(*node.command(), typed);
  std::vector<std::string> expanded(typed.begin(), typed.end());
  // The expansion may resize the copy, so the span is taken only afterwards. The copy outlives the
  // recursion below, whose spans point into it.
  expand_cli_aliases(expanded, node.group()->aliases);
  const Words words = expanded;
  if (words.size() <= 1) return starting_with(words.empty() ? "" : words[0], names_of(*node.group()));
  const NamedCommand* member = find_cli_command(*node.group(), words[0]);
  return member ? complete_node(member->second, words.subspan(1)) : Candidates();
}

// The words behind `help` are those of a command, and then its own options.
Candidates complete_help_words(const CliCommandNode& node, Words words) {
  // Once a command is reached, or a lone word with a dash is typed, what is left is completed as
  // the options of help_method, not those of the command.
  if (node.command() || (words.size() == 1 && words[0].starts_with('-')))
    return complete_command({&help_method}, words);
  if (words.size() <= 1) return starting_with(words.empty() ? "" : words[0], names_of(*node.group()));
  const auto member = node.group()->commands.find(words[0]);
  return member == node.group()->commands.end() ? Candidates() : complete_help_words(member->second, words.subspan(1));
}

}  // namespace

std::vector<std::string> complete_command_line(const CliCommandNode& tree, std::string_view line) {
  auto [words, unfinished] = split_shell_words(line);
  // With an empty word where none has been begun, the last word is the one being typed, and
  // subspan(1) is valid even for an empty line.
  words.push_back(unfinished.value_or(""));
  const Words typed = Words(words).subspan(1);
  if (tree.group() && !typed.empty() && typed[0] == "help") return complete_help_words(tree, typed.subspan(1));
  return complete_node(tree, typed);
}

void print_bash_completions(const CliCommandNode& tree) {
  const char *line = std::getenv("COMP_LINE"), *point = std::getenv("COMP_POINT");
  const auto characters = text::to_unsigned(point ? point : "");
  if (!characters || !line || !text::is_utf8(line)) return;
  std::string_view behind = line;
  // A point beyond the end counts as the end. For "ab cd" and point 3, behind becomes "cd" and "ab
  // " is what gets completed.
  for (std::uint64_t i = 0; i < *characters && !behind.empty(); ++i) text::take_character(behind);
  std::string out;
  try {
    for (const std::string& candidate : complete_command_line(tree, {line, behind.data()})) out += candidate + "\n";
  } catch (const std::exception&) {
    // Where the candidates can't be read, such as by who may not, nothing is offered.
  }
  // Outside the try, so a failed write still reaches the caller.
  print_out(out);
}

}  // namespace command_line

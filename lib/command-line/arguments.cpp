/*
 * Turns the words behind a command into the parameters of its method. parse_option_list() sorts
 * them into name-value pairs and a rest, assign_positional() gives the rest to the positional
 * names, and the schema then checks all pairs together. Mistakes with the words are collected in
 * one ParameterError and thrown before that check, so that a missing value isn't reported a second
 * time as a missing parameter.
 */
#include "command-line/arguments.hpp"

#include <fmt/ranges.h>

#include "text/number.hpp"
#include "text/quote.hpp"

namespace command_line {

using namespace schema;

namespace {

struct ArgumentWord {
  enum Kind { positional, separator, option };

  Kind kind;
  std::string name = {};  // of an option
  std::optional<std::string> value = {};
};

ArgumentWord classify_argument_word(std::string_view word) {
  // An empty word and a single "-" are values. "-5" is an option, so a negative number has to be
  // written as "--keep=-5".
  if (word.size() < 2 || word[0] != '-') return {ArgumentWord::positional};
  if (word == "--") return {ArgumentWord::separator};
  word.remove_prefix(word[1] == '-' ? 2 : 1);
  // The first equals sign counts: "--a=b=c" gives a the value "b=c", and "--a=" an empty value,
  // which isn't a missing one.
  const std::size_t equals = word.find('=');
  if (equals == word.npos) return {ArgumentWord::option, std::string(word)};
  return {ArgumentWord::option, std::string(word.substr(0, equals)), std::string(word.substr(equals + 1))};
}

// The value of an option that has none in its own word, or nothing where it lacks one. `next` is the word behind it if
// that can be a value, else null; `taken` says whether it is this one's.
std::optional<std::string> find_value(const SchemaPropertyEntry* property, const std::string* next, bool& taken) {
  const auto* flag = property ? property->schema->as<BooleanSchema>() : nullptr;
  // A flag takes the next word only if that reads as a boolean: "--compress no" does, while in
  // "--compress web" the word stays positional. An unknown option takes it in any case, and the
  // schema refuses the option later.
  taken = next && (!flag || text::to_flag(*next));
  if (taken) return *next;
  // A flag that is on by default would change nothing as a bare word, so it needs a value.
  if (flag && !flag->default_value.value_or(false)) return "true";
  return std::nullopt;
}

// Fills the positional arguments from the words that are left.
void assign_positional(const CliCommandSpec& command, ParsedOptions& options, ParameterError& errors) {
  auto word = options.rest.begin();
  for (const std::string_view name : command.positional) {
    const SchemaPropertyEntry& property = positional_property(command, name);
    // A list in the last place takes all words that are left, as one pair for each under the same
    // name.
    const bool takes_all = property.schema->as<ArraySchema>() && name == command.positional.back();
    if (word == options.rest.end() && !property.optional) errors.push_error(std::string(name), "missing argument");
    while (word != options.rest.end()) {
      options.pairs.emplace_back(name, std::move(*word++));
      if (!takes_all) break;
    }
  }
  // Words that found no place stay, and the caller complains about them.
  options.rest.erase(options.rest.begin(), word);
}

}  // namespace

const SchemaPropertyEntry& positional_property(const CliCommandSpec& command, std::string_view name) {
  const SchemaPropertyEntry* property = lookup_property(*command.method->parameters, name);
  if (!property) throw Error("no such property '{}' in schema", name);
  // Words are assigned by place, so a gap before the last one couldn't be told from a missing
  // word.
  if (property->optional && name != command.positional.back())
    throw Error("positional argument '{}' may not be optional", name);
  return *property;
}

ParsedOptions parse_option_list(const std::vector<std::string>& words, const Schema& parameters,
                                ParameterError& errors) {
  ParsedOptions out;
  for (auto word = words.begin(); word != words.end(); ++word) {
    ArgumentWord argument = classify_argument_word(*word);
    if (argument.kind == ArgumentWord::separator) {
      out.rest.insert(out.rest.end(), word + 1, words.end());
      break;
    }
    if (argument.kind == ArgumentWord::positional) {
      out.rest.push_back(*word);
      continue;
    }
    const SchemaPropertyEntry* property = lookup_property(parameters, argument.name);
    if (!argument.value) {
      const auto next = word + 1;
      const bool follows = next != words.end() && classify_argument_word(*next).kind == ArgumentWord::positional;
      bool taken = false;
      argument.value = find_value(property, follows ? &*next : nullptr, taken);
      // The loop's own step then passes the value that was just used.
      if (taken) word = next;
    }
    if (argument.value) {
      out.pairs.emplace_back(std::move(argument.name), std::move(*argument.value));
    } else {
      const bool flag = property && property->schema->as<BooleanSchema>();
      errors.push_error(std::move(argument.name), flag ? "missing boolean value." : "missing parameter value.");
    }
  }
  return out;
}

JsonValue parse_command_line_options(const CliCommandSpec& command, const std::vector<std::string>& words) {
  ParameterError errors;
  ParsedOptions options = parse_option_list(words, *command.method->parameters, errors);
  assign_positional(command, options, errors);
  errors.throw_if_any();
  // Added behind the user's own pairs, so giving such a parameter by hand makes it a duplicate.
  options.pairs.insert(options.pairs.end(), command.fixed.begin(), command.fixed.end());
  JsonValue parameters = parse_query_parameters(*command.method->parameters, options.pairs, true);
  if (!options.rest.empty()) {
    // Quotes keep words apart that hold blanks or commas themselves.
    for (std::string& word : options.rest) word = text::quoted(word);
    throw Error("got additional arguments: [{}]", fmt::join(options.rest, ", "));
  }
  return parameters;
}

}  // namespace command_line

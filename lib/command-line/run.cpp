/*
 * Takes a command line to its exit status. run_cli_command adds `help` to its own copy of the
 * tree, drops the program's name and lets select_command walk down the groups; run_cli_handler
 * then parses the words that are left and calls the method. Problems with the words, the
 * parameters or the call are reported here and end in kFailed, while an exception from `prepare`
 * goes on to the caller. The tree is also published in running_tree before any method runs,
 * because `help` gets nothing but its parameters and has to find the commands there.
 * describe_commands answers two special words without calling a method.
 */
#include <fmt/ranges.h>

#include "command-line/arguments.hpp"
#include "command-line/completion.hpp"
#include "command-line/output.hpp"
#include "command-line/usage.hpp"
#include "json/writer.hpp"
#include "schema/parameter_error.hpp"
#include "text/complain.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace command_line {

using namespace schema;

namespace {

constexpr int kFailed = 255;

struct Help {
  std::optional<std::vector<std::string>> command;
  std::optional<bool> verbose;

  // Static because the array schema below keeps only its address.
  static constexpr Schema kName{StringSchema{.description = "Name."}};
  static constexpr auto fields() {
    return Fields{field<&Help::command>("Command. This may be a list in order to specify nested sub-commands.",
                                        ArraySchema{.items = &kName}),
                  field<&Help::verbose>("Verbose help.")};
  }
};

// Points into the frame of run_cli_command, so it may be followed only while that coroutine runs.
const CliCommandNode* running_tree = nullptr;  // of this program, for its `help`

// Walks the tree by the given words, where none means the whole program. The prefix collects full
// names even where the words were abbreviated.
void print_cli_help(Help help, router::RpcEnvironment) {
  const CliCommandNode* node = running_tree;
  std::string prefix;
  std::vector<std::string> words = help.command.value_or(std::vector<std::string>());
  if (node->group()) expand_cli_aliases(words, node->group()->aliases);
  for (const std::string& word : words) {
    const NamedCommand* member = node->group() ? find_cli_command(*node->group(), word) : nullptr;
    if (!member) throw Error("no such command '{}{}'", prefix, word);
    prefix += member->first + " ";
    node = &member->second;
  }
  // Unless told otherwise, a single command is explained in full and a group only lists the usage
  // lines of its members.
  const bool verbose = help.verbose.value_or(node->command() != nullptr);
  const std::string usage =
      generate_usage_text(text::trim_end(prefix), *node, verbose ? UsageFormat::kFull : UsageFormat::kShort);
  print_out(fmt::format("Usage:{}{}\n", node->group() ? "\n\n" : " ", usage));
}

// A command with the words behind it, and those before it as they were typed.
struct Selected {
  const CliCommandSpec* command = nullptr;  // absent where the words name none, which has been reported then
  std::string prefix;
  std::vector<std::string> words;
};

// Each turn consumes one word and goes one level down. A tree that is itself a command skips the
// loop and keeps all words as its options. On failure `command` is null, since the last node
// reached was a group.
Selected select_command(const CliCommandNode& tree, std::string program, std::vector<std::string> words) {
  Selected selected{tree.command(), std::move(program), std::move(words)};
  for (const CliCommandGroup* group = tree.group(); group;) {
    // Done at each level before the lookup, so an alias holds relative to its own group and may
    // stand for several levels.
    expand_cli_aliases(selected.words, group->aliases);
    const NamedCommand* member = selected.words.empty() ? nullptr : find_cli_command(*group, selected.words[0]);
    if (!member) {
      std::vector<std::string_view> names;
      for (const auto& [name, any] : group->commands) names.push_back(name);
      const std::string problem =
          selected.words.empty() ? fmt::format("no command specified.\nPossible commands: {}", fmt::join(names, ", "))
                                 : fmt::format("no such command '{}'", selected.words[0]);
      text::complain("Error: {}\n\nUsage:\n\n{}", problem,
                     generate_nested_usage_text(selected.prefix, *group, UsageFormat::kShort));
      break;
    }
    selected.prefix += " " + selected.words[0];
    selected.words.erase(selected.words.begin());
    selected.command = member->second.command();
    group = member->second.group();
  }
  return selected;
}

// Parsing has a try block of its own, as only its errors are followed by the usage of the command.
// It also comes before `prepare`, so that mistyped options fail without any preparation.
Async<int> run_cli_handler(Selected selected, router::RpcEnvironment env, void (*prepare)()) {
  JsonValue parameters;
  try {
    parameters = parse_command_line_options(*selected.command, selected.words);
  } catch (const Error& error) {
    text::complain("Error: {}\nUsage: {}", error.message(),
                   generate_usage_text(selected.prefix, *selected.command, UsageFormat::kLong));
    co_return kFailed;
  }
  // `prepare` may block and therefore runs off the event loop. Help does without it.
  if (selected.command->method != &help_method) co_await async::blocking(prepare);
  try {
    const JsonValue result = co_await router::call_method(*selected.command->method, std::move(parameters), env);
    if (!result.is_null()) print_out(fmt::format("Result: {}\n", json::to_indented_text(result)));
    co_return 0;
  } catch (const ParameterError& error) {  // has a line for each problem
    text::complain("Error: {}", error.message());
  } catch (const std::exception& error) {  // may be a remote's, of which no line passes for one of ours
    text::complain("Error: {}", text::on_one_line(error.what()));
  }
  co_return kFailed;
}

// Replaces a member that is already called `help`. A tree that is a single command gets none. As
// `command` is positional, `help a b` needs no option name.
void add_help(CliCommandNode& tree) {
  if (auto* group = std::get_if<CliCommandGroup>(&tree.kind))
    group->commands.insert_or_assign("help", CliCommandNode(&help_method, {"command"}));
}

// For "/usr/bin/tool" the last slash is at 8, which leaves "tool". Without a slash npos + 1 wraps
// to 0 and the whole word stays. Throws if there are no arguments at all.
std::string program_name(const std::vector<std::string>& arguments) {
  return arguments.at(0).substr(arguments[0].rfind('/') + 1);
}

}  // namespace

constinit const router::ApiMethod help_method =
    router::api_method<print_cli_help>({.description = "Get help about specified command (or sub-command)."});

// Accepts an unambiguous beginning of a name. The map is sorted, so names with the same beginning
// are neighbours and looking at two suffices. With `list` and `listen`, "liste" finds `listen`,
// "lis" is ambiguous and gives null, and "list" is found because an exact match wins. The result
// points into the group.
const NamedCommand* find_cli_command(const CliCommandGroup& group, std::string_view word) {
  const auto first = group.commands.lower_bound(word), end = group.commands.end();
  if (first == end || !first->first.starts_with(word)) return nullptr;
  const auto second = std::next(first);
  const bool ambiguous = first->first != word && second != end && second->first.starts_with(word);
  return ambiguous ? nullptr : &*first;
}

// Replaces the words at the front by the first alias that fits, once and without expanding the
// result again. If `ls` means `disk list`, then `ls --all` becomes `disk list --all`. Where one
// alias begins another, the longer has to come first in the list.
void expand_cli_aliases(std::vector<std::string>& words, const std::vector<CliAlias>& aliases) {
  for (const auto& [typed, meaning] : aliases) {
    // The size is compared first because first() must not ask for more words than there are.
    if (words.size() < typed.size() || !std::ranges::equal(typed, std::span(words).first(typed.size()))) continue;
    words.erase(words.begin(), words.begin() + static_cast<std::ptrdiff_t>(typed.size()));
    words.insert(words.begin(), meaning.begin(), meaning.end());
    return;
  }
}

Async<int> run_cli_command(CliCommandNode tree, std::vector<std::string> arguments, router::RpcEnvironment env,
                           void (*prepare)()) {
  if (!std::ranges::all_of(arguments, text::is_utf8)) throw Error("the arguments are no text");
  add_help(tree);
  running_tree = &tree;
  std::string program = program_name(arguments);
  arguments.erase(arguments.begin());
  Selected selected = select_command(tree, std::move(program), std::move(arguments));
  co_return selected.command ? co_await run_cli_handler(std::move(selected), std::move(env), prepare) : kFailed;
}

// Returns whether the first word was one of the two handled here; otherwise nothing has been
// printed.
bool describe_commands(CliCommandNode tree, const std::vector<std::string>& arguments) {
  const std::string_view word = arguments.size() > 1 ? std::string_view(arguments[1]) : "";
  if (word != "printdoc" && word != "bashcomplete") return false;
  add_help(tree);
  if (word == "printdoc")
    print_out(generate_usage_text(program_name(arguments), tree, UsageFormat::kRst) + "\n");
  else
    print_bash_completions(tree);
  return true;
}

}  // namespace command_line

// A command-line program as a tree of commands, each of which runs an API method in this process:
//
//   CliCommandGroup remotes{{{"list", {&kList}}, {"remove", {&kRemove, {"id"}}}}};
//   co_return co_await run_cli_command(CliCommandGroup{{{"remote", remotes}}}, arguments, env);
//
// Options, help, documentation and completion follow from the schemas of the methods. What a method returns is printed
// as JSON; one that prints something better itself returns nothing (see output.hpp).
#pragma once
#include <map>
#include <string>
#include <variant>
#include <vector>

#include "router/method.hpp"

namespace command_line {

// Candidates for the value that is being typed; `given` are the parameters that stand before it.
using GivenParameters = std::map<std::string, std::string, std::less<>>;
using CliCompletionFn = std::vector<std::string> (*)(std::string_view word, const GivenParameters& given);

struct CliCommandSpec {
  const router::ApiMethod* method;
  // Parameters that are given as bare words, in this order. Only the last one may be optional; if it is a list, it
  // takes all further words.
  std::vector<std::string_view> positional = {};
  std::map<std::string_view, CliCompletionFn> completions = {};  // by parameter
  std::map<std::string_view, std::string> fixed = {};            // parameters that nobody has to give, or sees
};

struct CliCommandNode;

// {{"ls"}, {"remote", "list"}}: the first words stand for the others.
struct CliAlias {
  std::vector<std::string> words, meaning;
};

struct CliCommandGroup {
  std::map<std::string, CliCommandNode, std::less<>> commands;
  std::vector<CliAlias> aliases = {};                   // the first one that fits counts
  std::vector<std::string_view> unlisted_options = {};  // left out where all commands of the group are listed
};

struct CliCommandNode {
  std::variant<CliCommandSpec, CliCommandGroup> kind;

  CliCommandNode(CliCommandGroup group) : kind(std::move(group)) {}
  CliCommandNode(CliCommandSpec command) : kind(std::move(command)) {}
  CliCommandNode(const router::ApiMethod* method, std::vector<std::string_view> positional = {},
                 std::map<std::string_view, CliCompletionFn> completions = {})
      : kind(CliCommandSpec{method, std::move(positional), std::move(completions)}) {}

  const CliCommandSpec* command() const { return std::get_if<CliCommandSpec>(&kind); }
  const CliCommandGroup* group() const { return std::get_if<CliCommandGroup>(&kind); }
};

// The member with this name, or the only one whose name begins so; null where there is none.
using NamedCommand = std::pair<const std::string, CliCommandNode>;
const NamedCommand* find_cli_command(const CliCommandGroup& group, std::string_view word);

void expand_cli_aliases(std::vector<std::string>& words, const std::vector<CliAlias>& aliases);

// Runs what the arguments ask for, of which the first is the program's path, and returns the exit status. A group gets
// the command `help`, which needs no preparation; before every other one `prepare` is called, where it may block. What
// that throws goes to the caller.
Async<int> run_cli_command(
    CliCommandNode tree, std::vector<std::string> arguments, router::RpcEnvironment env, void (*prepare)() = [] {});

// Answers two words that are no commands, and returns false for all others: "printdoc" prints the documentation of all
// commands, "bashcomplete" what bash may complete. No event loop runs for them: Tab is pressed often.
bool describe_commands(CliCommandNode tree, const std::vector<std::string>& arguments);

// The method behind `help`.
extern const router::ApiMethod help_method;

}  // namespace command_line

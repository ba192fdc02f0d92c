/*
 * Tests the command line from the splitting of words to whole commands with their output and exit
 * status. Most tests run a table of inputs through one function and compare texts. The small
 * command tree kTree, whose `backup` takes a parameter of almost every sort, serves parsing, help,
 * completion and running alike, so a change to its names or schemas shows up in many expected
 * texts.
 */
#include <gmock/gmock.h>

#include "command-line/arguments.hpp"
#include "command-line/completion.hpp"
#include "command-line/output.hpp"
#include "command-line/shell_words.hpp"
#include "command-line/usage.hpp"
#include "json/writer.hpp"
#include "text/testing.hpp"

namespace command_line {
namespace {

using namespace schema;
using testing::ElementsAre, testing::HasSubstr, testing::StartsWith;

// One field for each case that options must tell apart: a required text, a list, a number with a
// range, flags that are off and on by default, and an enumeration. `keep` is required because it
// isn't optional; its 0 is no default and lies outside the range.
struct Backup {
  std::string guest;
  std::optional<std::vector<std::string>> disks;
  std::int64_t keep = 0;
  std::optional<bool> compress, quick;
  std::optional<OutputFormat> format;

  static constexpr auto fields() {
    return Fields{field<&Backup::guest>("The guest to save."),
                  field<&Backup::disks>("Its disks."),
                  field<&Backup::keep>("How many backups stay.", IntegerSchema{.minimum = 1, .maximum = 100}),
                  field<&Backup::compress>("Save space.", BooleanSchema{.default_value = false}),
                  field<&Backup::quick>("Save time.", BooleanSchema{.default_value = true}),
                  field<&Backup::format>("Output format.")};
  }
};

JsonValue back_up(Backup backup, router::RpcEnvironment env) {
  if (backup.guest == "lost") throw Error("no such guest");
  // Needs a user in the environment, which run() sets.
  return {{"keeps", backup.keep}, {"by", *env.auth_id()}};
}
// Returns nothing, so nothing is printed for it.
void do_nothing(router::NoParameters, router::RpcEnvironment) {}

constexpr router::ApiMethod kBackup = router::api_method<back_up>({.description = "Save a guest."});
constexpr router::ApiMethod kNothing = router::api_method<do_nothing>({.description = "Do nothing."});

// Ignores the word that is typed: the completion itself drops what doesn't begin with it.
std::vector<std::string> guests(std::string_view, const GivenParameters& given) {
  return {"web", "wiki", given.contains("keep") ? "kept" : "mail"};
}

// The names overlap on purpose. "back" is a whole name and also the beginning of "backup", and
// "re" fits both "remote" and "report" while "rem" fits one.
const CliCommandNode kTree = CliCommandGroup{{
    {"guest",
     CliCommandGroup{{{"backup", {&kBackup, {"guest", "disks"}, {{"guest", guests}}}}, {"back", {&kNothing}}}}},
    {"report", {&kNothing}},
    {"remote", {&kNothing}},
}};

// The blank at the end finishes the last word, which would otherwise count as unfinished and be
// lost here.
std::vector<std::string> split(std::string_view line) { return split_shell_words(std::string(line) + " ").complete; }

TEST(CommandLine, SplitsWordsAsAShellDoes) {
  const std::pair<const char*, std::pair<std::vector<std::string>, std::optional<std::string>>> cases[] = {
      {"", {{}, {}}},
      {"a b ", {{"a", "b"}, {}}},
      {"a b c", {{"a", "b"}, "c"}},
      {"a 'b c", {{"a"}, "b c"}},
      {R"(ab"c d"e )", {{"abc de"}, {}}},
      {R"("\n\"\$" '\n' \n\ x )", {{R"(\n"$)", R"(\n)", "n x"}, {}}},
      {"a\\", {{}, "a"}},
      {"a \"", {{"a"}, ""}},
  };
  for (const auto& [line, expected] : cases) {
    const ShellWords words = split_shell_words(line);
    EXPECT_EQ(std::pair(words.complete, words.unfinished), expected) << line;
  }
}

TEST(CommandLine, ReadsOptionsByTheirSchemas) {
  // In "--keep -5 web" the word -5 looks like an option, so `keep` gets no value. The supposed
  // option 5 then takes "web", and `guest` is missing as well. Nobody complains about the unknown
  // 5, because these errors are thrown before the schema sees the pairs.
  const std::pair<const char*, const char*> cases[] = {
      {"web --keep 5", R"({"guest":"web","keep":5})"},
      {"-keep=5 web a b", R"({"disks":["a","b"],"guest":"web","keep":5})"},
      {"--compress web --keep 5", R"({"compress":true,"guest":"web","keep":5})"},
      {"--compress no --keep 5 -- -web --x", R"({"compress":false,"disks":["--x"],"guest":"-web","keep":5})"},
      {"web --format= --keep 5",
       "parameter verification failed - 'format': value '' is not defined in the enumeration. Expected one "
       "of `text`, `json`, `json-pretty`."},
      {"--keep -5 web",
       "parameter verification failed:\n- 'keep': missing parameter value.\n- 'guest': missing argument"},
      {"--quick --keep",
       "parameter verification failed:\n- 'quick': missing boolean value.\n- 'keep': missing parameter "
       "value.\n- 'guest': missing argument"},
      {"web", "parameter verification failed - 'keep': parameter is missing and it is not optional."},
      {"web --keep 5 --keep 6", "parameter verification failed - 'keep': duplicate parameter."},
      {"web --keep 5 --pace 6", "parameter verification failed - 'pace': schema does not allow additional properties."},
  };
  const CliCommandSpec command{&kBackup, {"guest", "disks"}};
  for (const auto& [line, expected] : cases)
    EXPECT_EQ(outcome([&] { return json::to_text(parse_command_line_options(command, split(line))); }), expected)
        << line;
  // Without `disks` as a positional argument, a and b" find no place.
  EXPECT_EQ(outcome([&] { parse_command_line_options({&kBackup, {"guest"}}, split(R"(web --keep 5 a 'b"')")); }),
            R"(got additional arguments: ["a", "b\""])");
}

TEST(CommandLine, DescribesCommands) {
  const CliCommandSpec command{&kBackup, {"guest", "disks"}};
  // The positional arguments come first, then required options, then optional ones by name rather
  // than in the order of the fields.
  const std::string usage = generate_usage_text("zek", command, UsageFormat::kLong);
  EXPECT_EQ(usage, R"(zek <guest> [{<disks>}] --keep <integer> (1 - 100) [OPTIONS]

 <guest>    <string>
             The guest to save.

 <disks>    <string>
             Its disks. Can be specified more than once.

 --keep     <integer> (1 - 100)
             How many backups stay.

Optional parameters:

 --compress <boolean>   (default=false)
             Save space.
 --format   text|json|json-pretty
             Output format.
 --quick    <boolean>   (default=true)
             Save time.)");
  EXPECT_THAT(generate_usage_text("zek", command, UsageFormat::kRst),
              StartsWith("``zek <guest> [{<disks>}] --keep <integer> (1 - 100) [OPTIONS]``\n\nSave a guest.\n\n"
                         "``<guest>`` : ``<string>``\n  The guest to save.\n\n"));
  // The first line of `usage` begins with "zek", three characters that are cut off here so that
  // the rest can follow "zek guest backup". What comes after that line is the same in both
  // formats. The commands appear in the order of their names.
  const std::size_t line = usage.find('\n');
  EXPECT_EQ(generate_usage_text("zek", kTree, UsageFormat::kFull),
            "zek guest back\n\nDo nothing.\nzek guest backup" + usage.substr(3, line - 3) + "\n\nSave a guest." +
                usage.substr(line) + "\nzek remote\n\nDo nothing.\nzek report\n\nDo nothing.");
}

TEST(CommandLine, DescribesStructuredTexts) {
  // These schemas point to one another, and a constant may hold the address of a static object but
  // not of a local one.
  static constexpr Schema kText{StringSchema{}}, kNumber{IntegerSchema{}};
  static constexpr EnumValueEntry kWords[]{{"a"}, {"b"}, {"c"}, {"d"}};
  // Three words are few enough to be spelled out in a list, as "a|b|c"; with the fourth it becomes
  // "<enum>".
  static constexpr Schema kFew{StringSchema{.format = std::span(kWords, 3)}},
      kMany{StringSchema{.format = std::span(kWords)}};
  static constexpr SchemaPropertyEntry kProperties[]{{"a", false, &kText}, {"b", true, &kNumber}, {"c", false, &kFew}};
  static constexpr Schema kObject{ObjectSchema{.properties = kProperties, .default_key = "c"}};
  static constexpr Schema kFewList{ArraySchema{.items = &kFew}}, kManyList{ArraySchema{.items = &kMany}};
  // The property with the default key moves to the front although it is declared last, and inner
  // brackets mark the optional b.
  const std::pair<const Schema*, const char*> cases[] = {
      {&kObject, "[c=<enum> ,a=<string> [,b=<integer>]]"}, {&kFewList, "[a|b|c, ...]"}, {&kManyList, "[<enum>, ...]"}};
  for (const auto& [schema, expected] : cases)
    EXPECT_EQ(schema_type_text({StringSchema{.format = PropertyStringFormat{schema}}}), expected);
  // N stands for the side of a range that has no limit.
  EXPECT_EQ(schema_type_text({NumberSchema{.minimum = 0.5}}), "<number> (0.5 - N)");
  EXPECT_EQ(schema_type_text({IntegerSchema{.maximum = 10}}), "<integer> (-N - 10)");
}

TEST(CommandLine, BreaksParagraphsEvenly) {
  // With 14 columns "* one two" can't take "three", which would make 15. The prefix counts towards
  // the width, double blanks shrink to one, and several empty lines become a single one without
  // indentation.
  EXPECT_EQ(wrap_description("one two\nthree  four five\n\n \n\nsix", "* ", "  ", 14),
            "* one two\n  three four\n  five\n\n  six");
  EXPECT_EQ(wrap_description("aaaa bb cc ddddd", "", "", 6), "aaaa\nbb cc\nddddd");  // not "aaaa bb", "cc", …
  // A word longer than the line is cut at the width, but one with a hyphen breaks behind it, since
  // "well-" just fits into 5.
  EXPECT_EQ(wrap_description("abcdefghij well-known", "", "", 5), "abcde\nfghij\nwell-\nknown");
}

struct Node {
  std::string name;
  std::optional<std::int64_t> load;
  std::optional<std::string> note;

  static constexpr auto fields() { return members<&Node::name, &Node::load, &Node::note>; }
};

TEST(CommandLine, DrawsTables) {
  const Schema &object = *schema_of<Node>(), &list = *schema_of<std::vector<Node>>();
  // Each of the two wide characters fills two columns of a terminal, so padding by bytes or by
  // characters would bend the border. The line break makes a second line within the row, and the
  // missing `note` gets no row.
  const JsonValue node = json::parse(R"({"name":"漢字\nb","load":42})");
  // Out of order on purpose: without sort keys the table below comes sorted by name. The carriage
  // return and the last line break of the note leave no trace in it.
  const JsonValue nodes =
      json::parse(R"([{"name":"b","load":7},{"name":"a"},{"name":"c","load":10,"note":"x\r\ny\n"}])");
  EXPECT_EQ(result_as_text(node, object, {}), R"(┌──────┬───────┐
│ Name │ Value │
╞══════╪═══════╡
│ name │ 漢字  │
│      │ b     │
├──────┼───────┤
│ load │ 42    │
└──────┴───────┘
)");
  EXPECT_EQ(result_as_text(nodes, list, {.ascii_border = true}), R"(+======+======+======+
| name | load | note |
+======+======+======+
| a    |      |      |
+------+------+------+
| b    |    7 |      |
+------+------+------+
| c    |   10 | x    |
|      |      | y    |
+======+======+======+
)");
  // Sorts by load from the highest down, with the row that has none at the end. Two columns for
  // the load, a blank and one for the name just fill the width of 4.
  const TextTableOptions by_load{
      .width = 4, .columns = {{"load"}, {"name"}}, .sort_keys = {{{"load", true}}}, .no_border = true};
  EXPECT_EQ(result_as_text(nodes, list, by_load), "10 c\n 7 b\n   a\n");
  EXPECT_EQ(result_as_text(json::parse("[]"), list, {}), "");

  // Gives the message of the error in place of a table.
  auto failure = [](const char* value, const Schema& schema, const TextTableOptions& options = {}) {
    return outcome([&] { return result_as_text(json::parse(value), schema, options); });
  };
  EXPECT_EQ(failure("{}", list), "got unexpected data (expected array).");
  EXPECT_EQ(failure("[{}]", list, {.columns = {{"size"}}}), "property size does not exist in schema.");
  EXPECT_EQ(failure(R"({"name":"a","load":1.5})", object),
            "unable to format property load - got unexpected data (expected integer).");
}

TEST(CommandLine, CompletesWhatIsTyped) {
  // Without a blank at the end the last word is still being typed; with one, a new word begins.
  // "re" could be two commands, so nothing can follow it. After "web" the options leave out
  // `guest` and `disks`, which are given as bare words, and "T" finds "true" in spite of its case.
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"zek ", {"guest", "remote", "report"}},
      {"zek re", {"remote", "report"}},
      {"zek re ", {}},
      {"zek g back", {"back", "backup"}},
      {"zek guest backup w", {"web", "wiki"}},
      {"zek guest backup web --", {"--compress", "--format", "--keep", "--quick"}},
      {"zek guest backup web --keep 5 --compress ", {"0", "1", "yes", "no", "true", "false", "on", "off"}},
      {"zek guest backup web --keep 5 --compress T", {"true"}},
      {"zek guest backup web --keep 5 --f", {"--format"}},
      {"zek guest backup web --format j", {"json", "json-pretty"}},
      {"zek help", {"guest", "remote", "report"}},
      {"zek help g", {"guest"}},
      {"zek help gu ", {}},
      {"zek help guest -", {"--command", "--verbose"}},
  };
  for (const auto& [line, expected] : cases) EXPECT_EQ(complete_command_line(kTree, line), expected) << line;
}

TEST(CommandLine, KnowsOtherWordsForCommands) {
  CliCommandSpec small{&kBackup, {"guest"}};
  // `keep` is required by the schema, but nobody gives it: it's missing from the usage and from
  // completion, and still reaches the parameters.
  small.fixed = {{"keep", "1"}};
  const CliCommandNode tree = CliCommandGroup{
      .commands = {{"backup", small}, {"report", {&kNothing}}},
      .aliases = {{{"save", "little"}, {"backup"}}, {{"save"}, {"report"}}},
      .unlisted_options = {"disks", "quick", "compress", "format"},
  };
  EXPECT_EQ(generate_usage_text("", tree, UsageFormat::kShort), "backup <guest>\nreport");
  EXPECT_EQ(json::to_text(parse_command_line_options(small, {"web"})), R"({"guest":"web","keep":1})");
  EXPECT_THAT(complete_command_line(tree, "zek save little web --k"), ElementsAre());
  // Unlisted options are left out of the list alone; completion still offers them.
  EXPECT_THAT(complete_command_line(tree, "zek save little web --q"), ElementsAre("--quick"));
  // "save all" doesn't fit the longer alias, so the second one applies, and "all" stays behind its
  // meaning. In the other order "save" would always win over "save little".
  std::vector<std::string> words{"save", "all"};
  expand_cli_aliases(words, tree.group()->aliases);
  EXPECT_THAT(words, ElementsAre("report", "all"));
}

struct Ended {
  int status;
  std::string output, errors;
};
Ended run(std::string_view line) {
  // Both streams have to be caught before the command runs. Fetching the texts below ends that, so
  // the next call can begin anew.
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  router::RpcEnvironment env(router::RpcEnvironmentType::command_line);
  env.set_auth_id("root@pam");
  // The first word is a full path, yet messages name the program just "zek".
  const int status = async::run(run_cli_command(kTree, split("/usr/bin/zek " + std::string(line)), env));
  return {status, testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}

TEST(CommandLine, RunsCommandsAndSaysWhatIsWrong) {
  // Line, exit status, the whole output and the beginning of the errors. An ambiguous "re" fails
  // like an unknown command, and so does "guest help", since `help` belongs to the top group. A
  // full name goes before a longer one: "guest back" runs `back` and not `backup`.
  const std::tuple<const char*, int, const char*, const char*> cases[] = {
      {"guest backup web --keep 5", 0, "Result: {\n  \"by\": \"root@pam\",\n  \"keeps\": 5\n}\n", ""},
      {"guest backup lost --keep 5", 255, "", "Error: no such guest\n"},
      {"rem", 0, "", ""},
      {"guest back", 0, "", ""},
      {"guest backup", 255, "",
       "Error: parameter verification failed - 'guest': missing argument\nUsage: zek guest backup <guest> "},
      {"", 255, "",
       "Error: no command specified.\nPossible commands: guest, help, remote, report\n\nUsage:\n\nzek guest back\n"},
      {"re", 255, "", "Error: no such command 're'\n\nUsage:\n\nzek guest back\n"},
      {"guest help", 255, "", "Error: no such command 'help'\n\nUsage:\n\nzek guest back\nzek guest backup "},
      {"help rem", 0, "Usage: remote\n\nDo nothing.\n", ""},
      {"help gue", 0, "Usage:\n\nguest back\nguest backup <guest> [{<disks>}] --keep <integer> (1 - 100) [OPTIONS]\n",
       ""},
      {"help --verbose no guest back", 0, "Usage: guest back\n", ""},
      {"help guest gone", 255, "", "Error: no such command 'guest gone'\n"},
  };
  for (const auto& [line, status, output, errors] : cases) {
    const Ended ended = run(line);
    EXPECT_EQ(ended.status, status) << line;
    EXPECT_EQ(ended.output, output) << line;
    EXPECT_THAT(ended.errors, StartsWith(errors)) << line;
    // Every text starts with an empty one, so the check above proves nothing where no error is
    // expected.
    if (!*errors) EXPECT_EQ(ended.errors, "") << line;
  }
}

}  // namespace
}  // namespace command_line

/*
 * Prints findings as they come in and counts them by grade for the summary at the end. The grade
 * is the index into both the labels and the counters, so the enumeration, the label table and the
 * unpacking in print_summary must keep the same order.
 */
#include "server/host/upgrade_check/checklist.hpp"

#include "command-line/output.hpp"
#include "sys/command.hpp"

using command_line::print_as_is;

namespace upgrade_check {

// Each colour ends what was set before.
constexpr const char *kReset = "\x1b[0m", *kGreen = "\x1b[0m\x1b[32m", *kYellow = "\x1b[0m\x1b[33m",
                     *kBoldRed = "\x1b[0m\x1b[1m\x1b[31m", *kBoldWhite = "\x1b[0m\x1b[1m\x1b[37m";

void Checklist::begin_section(std::string_view title) {
  // The empty line goes before later sections, not before the first.
  print_as_is(fmt::format("{}= {} =\n\n", has_sections_ ? "\n" : "", title));
  has_sections_ = true;
}

void Checklist::add(Grade grade, std::string_view finding) {
  static constexpr std::pair<const char*, const char*> kLabels[] = {
      {kGreen, "PASS"}, {"", "INFO"}, {"", "SKIP"}, {kBoldWhite, "NOTICE"}, {kYellow, "WARN"}, {kBoldRed, "FAIL"}};
  ++counts_[grade];
  const auto& [colour, label] = kLabels[grade];
  print_as_is(fmt::format("{}{}: {}\n{}", colour, label, finding, kReset));
}

void Checklist::print_summary() {
  begin_section("SUMMARY");
  // Unpacked in the order of Grade. Infos are left out of the total: 5 passed, 2 infos, 1 skipped
  // and 1 warning make 7.
  const auto [passed, infos, skipped, notices, warnings, failures] = counts_;
  std::string text =
      fmt::format("TOTAL:     {}\n{}PASSED:    {}\n{}SKIPPED:   {}\nNOTICE:    {}\n",
                  passed + skipped + notices + warnings + failures, kGreen, passed, kReset, skipped, notices);
  if (warnings > 0) text += fmt::format("{}WARNINGS:  {}\n", kYellow, warnings);
  if (failures > 0) text += fmt::format("{}FAILURES:  {}\n", kBoldRed, failures);
  // Red as soon as there is one failure, yellow for warnings alone. The colour set here lasts
  // until the reset at the very end.
  if (warnings + failures > 0)
    text += fmt::format("{}\nATTENTION: Please check the output for detailed information!\n",
                        failures > 0 ? kBoldRed : kYellow);
  if (failures > 0) text += "Try to solve the problems one at a time and rerun this checklist tool again.\n";
  print_as_is(text + kReset);
}

std::string output_of(std::initializer_list<std::string> command) {
  return sys::execute({.arguments = command}).output;
}

}  // namespace upgrade_check

// What a host must fulfil before Debian 13 is installed over Debian 12, printed as a list of graded findings.
#pragma once
#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace upgrade_check {

inline constexpr const char *kOldSuite = "bookworm", *kNewSuite = "trixie", *kPackage = "quorvex-fleet-console";

class Checklist {
 public:
  void begin_section(std::string_view title);

  void pass(std::string_view finding) { add(kPass, finding); }
  void info(std::string_view finding) { add(kInfo, finding); }
  void skip(std::string_view finding) { add(kSkip, finding); }
  void notice(std::string_view finding) { add(kNotice, finding); }
  void warn(std::string_view finding) { add(kWarn, finding); }
  void fail(std::string_view finding) { add(kFail, finding); }

  void print_summary();

 private:
  enum Grade : std::uint8_t { kPass, kInfo, kSkip, kNotice, kWarn, kFail };
  void add(Grade grade, std::string_view finding);

  bool has_sections_ = false;
  std::array<std::uint64_t, 6> counts_{};  // by grade
};

// Returns whether the host is upgraded already.
bool check_package_versions(Checklist& list);

void check_miscellaneous(Checklist& list, bool is_upgraded);

// What a program writes to its standard output, however it ends.
std::string output_of(std::initializer_list<std::string> command);

}  // namespace upgrade_check

/*
 * Puts findings about pending package updates, the console's version and the booted kernel into a
 * checklist. The update check comes first and stands alone. Then the package lists are read once,
 * and the Debian codename is compared with that of the old suite. That comparison picks what the
 * console and kernel checks expect, and it is also the result for the caller. An Error from the
 * update query or from uname becomes a line in the checklist, while one from the later reads goes
 * up to the caller.
 */
#include <fmt/ranges.h>
#include <re2/re2.h>

#include "apt/files.hpp"
#include "apt/updates.hpp"
#include "server/host/upgrade_check/checklist.hpp"
#include "text/error.hpp"
#include "text/regex.hpp"
#include "text/utf8.hpp"

namespace upgrade_check {
namespace {

using Packages = std::vector<apt::APTUpdateInfo>;
using Version = std::array<std::uint64_t, 3>;

// Compared as numbers from the left: 0.2.0 is enough, and so is 0.1.11 itself, but 0.1.9 is not,
// though as text it would sort higher.
constexpr Version kMinimum{0, 1, 11};

struct Kernel {
  const char* package;
  text::Regex release;  // of those that will do
};
// The new pattern is anchored at both ends. For 6.14 it wants a patch level of 6 or more, so
// 6.14.8-2 matches and 6.14.5-1 doesn't; a release with a ~ in it never matches.
const Kernel kOldKernel{"quorvex-kernel-6.8", text::Regex(R"(^(?:6\.(?:2|5|8|11|14)))")},
    kNewKernel{
        "quorvex-kernel-6.14",
        text::Regex(R"(^(?:6\.(?:14\.(?:[1-9]\d+|[6-9])|1[5-9])[^~]*|(?:1[4-9]|2\d+)\.(?:[0-9]|\d{2,})[^~]*-vxq)$)")};

// The pointer leads into `packages`, so it holds only as long as that vector is neither changed
// nor destroyed. Null means that no entry has the name.
const apt::APTUpdateInfo* find(const Packages& packages, std::string_view name) {
  const auto found = std::ranges::find(packages, name, &apt::APTUpdateInfo::Package);
  return found == packages.end() ? nullptr : &*found;
}

// Takes the stored state where there is one. Otherwise the lists are read and stored, and this has
// to come before `upgradable` is moved out of them.
Packages pending_updates() {
  if (auto known = apt::current_package_state()) return std::move(known->package_status);
  apt::PackageLists lists = apt::read_package_lists();
  apt::store_package_state(lists);
  return std::move(lists.upgradable);
}

// Pending updates are a warning, but not being able to list them is a failure.
void check_updates(Checklist& list) {
  list.info("Checking for package updates..");
  std::vector<std::string> names;
  try {
    for (apt::APTUpdateInfo& package : pending_updates()) names.push_back(std::move(package.Package));
  } catch (const Error& error) {
    list.warn(error.message());
    return list.fail("unable to retrieve list of package updates!");
  }
  if (names.empty()) return list.pass("all packages up-to-date");
  list.warn(fmt::format("updates for the following packages are available:\n      {}", fmt::join(names, ", ")));
}

void check_console(Checklist& list, const Packages& packages, bool is_upgraded) {
  list.info(fmt::format("Checking {} package version..", kPackage));
  const auto* console = find(packages, kPackage);
  // Has no value yet. The branches that read it come after a successful match, which has filled
  // all three numbers.
  Version version;
  // An entry without an OldVersion is treated like a missing one. After that both 0.1.11 and
  // 0.1-11 give {0, 1, 11}, and a number too large for 64 bits counts as no match.
  if (!console || !console->OldVersion) {
    list.fail(fmt::format("'{}' package not found!", kPackage));
  } else if (!RE2::PartialMatch(*console->OldVersion, R"(^(\d+)\.(\d+)[.-](\d+))", &version[0], &version[1],
                                &version[2])) {
    list.fail(fmt::format("could not match the '{}' package version, is it installed?", kPackage));
  } else if (is_upgraded) {
    list.pass(fmt::format("Already upgraded to {}.{}", version[0], version[1]));
  } else {
    const bool is_enough = version >= kMinimum;
    const std::string finding =
        fmt::format("'{}' {} >= {}", kPackage, is_enough ? "has version" : "package is too old, please upgrade to",
                    fmt::join(kMinimum, "."));
    is_enough ? list.pass(finding) : list.fail(finding);
  }
}

void check_kernel(Checklist& list, const Packages& packages, bool is_upgraded) {
  list.info("Check running kernel version..");
  std::string running;
  try {
    // uname ends its line with a newline, which would otherwise get into the messages and behind
    // the ending that the pattern looks for.
    running = text::to_utf8(text::trim_end(output_of({"uname", "-r"})));
  } catch (const Error&) {
    return list.fail("unable to determine running kernel version.");
  }
  // An unsuitable kernel is never a failure here: both other branches warn, and the listed package
  // decides which of the two messages appears.
  const Kernel& wanted = is_upgraded ? kNewKernel : kOldKernel;
  if (wanted.release.matches(running)) {
    list.pass(is_upgraded ? fmt::format("running new kernel '{}' after upgrade.", running)
                          : fmt::format("running kernel '{}' is considered suitable for upgrade.", running));
  } else if (find(packages, wanted.package)) {
    list.warn(fmt::format("a suitable kernel '{}' is installed, but an unsuitable '{}' is booted, missing reboot?!",
                          wanted.package, running));
  } else {
    list.warn(fmt::format("unexpected running and installed kernel '{}'.", running));
  }
}

}  // namespace

bool check_package_versions(Checklist& list) {
  list.begin_section("CHECKING VERSION INFORMATION FOR QUORVEX-FLEET-CONSOLE PACKAGES");
  check_updates(list);
  const Packages packages = apt::read_package_lists().product;
  // Strictly newer: a host that is still on the old suite counts as not upgraded.
  const bool is_upgraded = apt::read_debian_codename() > apt::parse_debian_codename(kOldSuite);
  check_console(list, packages, is_upgraded);
  check_kernel(list, packages, is_upgraded);
  return is_upgraded;
}

}  // namespace upgrade_check

/*
 * Examines the running host for things that could disturb the upgrade: services, time
 * synchronisation, package suites, boot loader and dkms modules. check_miscellaneous runs these
 * checks one after the other, and they share nothing but the list that takes their findings. Facts
 * come from files and from the raw output of commands, final newline included. A command that
 * fails within ask() throws and so ends the checks after it too, while a failing dkms is just
 * noted as skipped.
 */
#include <filesystem>
#include <re2/re2.h>

#include "apt/files.hpp"
#include "server/host/upgrade_check/checklist.hpp"
#include "text/error.hpp"

namespace upgrade_check {
namespace {

namespace fs = std::filesystem;

// systemctl exits with an error for a unit that isn't active, but still prints the state, and the
// output is what counts here.
std::string active_state(const std::string& unit) { return output_of({"systemctl", "is-active", unit}); }

bool is_active(const std::string& unit) { return active_state(unit) == "active\n"; }

void check_services(Checklist& list) {
  list.info(fmt::format("Checking {} daemon services..", kPackage));
  for (const std::string unit : {"zek-apid", "zek-privd"}) {
    const std::string state = active_state(unit);
    if (state == "active\n") {
      list.pass(fmt::format("systemd unit '{}' is in state 'active'", unit));
      continue;
    }
    // Other states, such as "activating", and an empty answer get the last wording.
    const std::string wrong = state == "failed\n"     ? "in state 'failed'"
                              : state == "inactive\n" ? "in state 'inactive'"
                                                      : "not in state 'active'";
    list.fail(
        fmt::format("systemd unit '{}' is {}\n    Please check the service for errors and start it.", unit, wrong));
  }
}

void check_time_service(Checklist& list) {
  list.info("Checking for supported & active NTP service..");
  // The order matters: if timesyncd runs beside chrony, the warning is given and chrony isn't
  // looked for.
  if (is_active("systemd-timesyncd.service")) {
    list.warn(
        "systemd-timesyncd is not the best choice for time-keeping on servers, due to only applying updates on boot.\n"
        "       While not necessary for the upgrade it's recommended to use one of:\n"
        "        * chrony (Default in new Quorvex product installations)\n"
        "        * ntpsec\n"
        "        * openntpd");
  } else if (is_active("ntp.service")) {
    list.info(
        "Debian deprecated and removed the ntp package for Bookworm, but the system will automatically migrate to the "
        "'ntpsec' replacement package on upgrade.");
  } else if (is_active("chrony.service") || is_active("openntpd.service") || is_active("ntpsec.service")) {
    list.pass("Detected active time synchronisation unit");
  } else {
    list.warn("No (active) time synchronisation daemon (NTP) detected, but synchronized systems are important!");
  }
}

bool has_packages(const apt::APTRepository& repository) {
  // Just a repository that lists deb-src and nothing else is left out. One with both deb and
  // deb-src still delivers packages and counts.
  return repository.Enabled && repository.Types != std::vector{apt::APTRepositoryPackageType::deb_src};
}

// bookworm-security and bookworm/updates belong to bookworm.
std::string release_of(const std::string& suite) { return suite.substr(0, suite.find_first_of("-/")); }

void check_suites(Checklist& list) {
  list.info("Checking for package repository suite mismatches..");
  struct Found {
    std::string suite, path;
  };
  // The first old or new suite found is what later ones are compared with, so a host that is
  // wholly on either of them passes.
  std::optional<Found> first;
  std::vector<Found> mismatches;
  bool has_unusual = false;
  const auto check = [&](const std::string& suite, const std::string& path) {
    // Unusual suites get a notice for each occurrence, but take no part in the comparison.
    if (suite != kOldSuite && suite != kNewSuite) {
      has_unusual = true;
      list.notice(
          fmt::format("found unusual suite '{}', neither old '{}' nor new '{}'..\n        Affected file {}\n"
                      "        Please assure this is shipping compatible packages for the upgrade!",
                      suite, kOldSuite, kNewSuite, path));
    } else if (!first) {
      first = {suite, path};
    } else if (suite != first->suite) {
      // Adds the first suite once a different one turns up, so that both sides are listed. With
      // bookworm in a, trixie in b and bookworm in c, the list holds a and b; c agrees with the
      // first and is left out.
      if (mismatches.empty()) mismatches.push_back(*first);
      mismatches.push_back({suite, path});
    }
  };
  for (const apt::RepositoryFile& file : apt::read_repository_files().files)
    for (const apt::RepositoryEntry& repository : file.entries)
      if (has_packages(repository))
        for (const std::string& suite : repository.Suites) check(release_of(suite), file.path);

  // Mismatches go before unusual suites, so a host with both gets the failure as its conclusion.
  if (!mismatches.empty()) {
    std::string finding =
        "Found mixed old and new packages repository suites, fix before upgrading!\n      Mismatches:";
    for (const Found& found : mismatches)
      finding += fmt::format("\n      found suite '{}' at '{}'", found.suite, found.path);
    list.fail(finding + "\n");
  } else if (has_unusual) {
    list.notice("found no suite mismatches, but found at least one strange suite");
  } else {
    list.pass("found no suite mismatch");
  }
}

bool is_installed(std::string_view package) {
  // Judges by the changelog that a Debian package brings along, without asking the package
  // manager.
  return fs::is_regular_file(fmt::format("/usr/share/doc/{}/changelog.Debian.gz", package));
}

std::string ask(std::string_view question, std::initializer_list<std::string> command) {
  try {
    return output_of(command);
  } catch (const Error& error) {
    // Names what was asked for, since the message of the command alone wouldn't tell which check
    // needed it.
    throw Error("failed to retrieve {} - {}", question, error.message());
  }
}

// Whether GRUB keeps the boot loader up to date that firmware finds by itself.
bool updates_removable_loader() {
  const std::string settings =
      ask("debconf settings", {"debconf-show", "--db", "configdb", "grub-efi-amd64", "grub-pc"});
  // The match may start anywhere in a line, but "true" must end it. In RE2, "$" stands for the end
  // of the whole text here, so a line in the middle needs the "\n".
  return RE2::PartialMatch(settings, R"(grub2/force_efi_extra_removable: +true(?:\n|$))");
}

void check_bootloader(Checklist& list, bool is_upgraded) {
  list.info("Checking bootloader configuration...");
  const bool has_systemd_boot = is_installed("systemd-boot");
  // The kernel provides this directory when it was started by UEFI firmware. Without it the
  // remaining questions don't apply, hence the early return.
  if (!fs::is_directory("/sys/firmware/efi")) {
    if (has_systemd_boot)
      list.warn("systemd-boot package installed on legacy-boot system is not necessary, consider removing it");
    else
      list.skip("System booted in legacy-mode - no need for additional packages.");
    return;
  }
  // Cleared by the two GRUB warnings below, so that no pass follows them.
  bool is_good = true;
  if (fs::is_regular_file("/etc/kernel/quorvex-boot-uuids")) {
    // Before the upgrade, a matching status excuses an installed systemd-boot: the return keeps
    // the failure below from being reported. After it, the status isn't asked for, and the package
    // counts as a failure.
    if (!is_upgraded && RE2::PartialMatch(ask("quorvex-boot-tool status", {"quorvex-boot-tool", "status"}),
                                          R"(configured with:.* (uefi|systemd-boot) \(versions:)"))
      return list.skip("not yet upgraded, systemd-boot still needed for bootctl");
  } else {
    // This and the next check are independent, so a host can get both warnings.
    if (!is_installed("grub-efi-amd64")) {
      is_good = false;
      list.warn(
          "System booted in uefi mode but grub-efi-amd64 meta-package not installed, new grub versions will not be "
          "installed to /boot/efi!\n                     Install grub-efi-amd64.");
    }
    // debconf is asked only if the removable loader exists.
    if (fs::is_regular_file("/boot/efi/EFI/BOOT/BOOTX64.efi") && !updates_removable_loader()) {
      is_good = false;
      list.warn(
          "Removable bootloader found at '/boot/efi/EFI/BOOT/BOOTX64.efi', but GRUB packages not set up to update it!\n"
          "Run the following command:\n"
          "echo 'grub-efi-amd64 grub2/force_efi_extra_removable boolean true' | debconf-set-selections -v -u\n"
          "Then reinstall GRUB with 'apt install --reinstall grub-efi-amd64'");
    }
  }
  // Applies to both kinds of boot setup, and takes the place of the pass even if nothing else was
  // wrong.
  if (has_systemd_boot)
    list.fail(
        "systemd-boot meta-package installed. This will cause problems on upgrades of other boot-related packages.\n"
        "Remove the 'systemd-boot' package.\n"
        "Please consult the upgrade guide for further information!");
  else if (is_good)
    list.pass("bootloader packages installed correctly");
}

void check_dkms_modules(Checklist& list) {
  std::string kernel = ask("running kernel version", {"uname", "-r"});
  // uname ends its answer with a newline, which must not become part of the version given to dkms.
  if (kernel.ends_with('\n')) kernel.pop_back();
  std::string modules;
  // Calls output_of directly instead of ask(), because a dkms that can't be run shouldn't end the
  // checklist.
  try {
    modules = output_of({"dkms", "status", "-k", kernel});
  } catch (const Error&) {
    return list.skip("could not get dkms status");
  }
  // No output means that dkms knows no module for the running kernel; any output at all leads to
  // the warning.
  if (modules.empty())
    list.pass("no dkms modules found");
  else
    list.warn("dkms modules found, this might cause issues during upgrade.");
}

}  // namespace

void check_miscellaneous(Checklist& list, bool is_upgraded) {
  list.begin_section("MISCELLANEOUS CHECKS");
  check_services(list);
  check_time_service(list);
  check_suites(list);
  check_bootloader(list, is_upgraded);
  check_dkms_modules(list);
}

}  // namespace upgrade_check

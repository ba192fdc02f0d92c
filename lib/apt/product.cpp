/*
 * Decides by name which packages belong to the product, and turns the list of installed ones into
 * a report in fixed order: meta package, console, kernels, then the others, with a row even for
 * what isn't installed.
 */
#include "apt/product.hpp"

#include <sys/utsname.h>

namespace apt {
namespace {

constexpr std::string_view kProduct = "quorvex-fleet-console-meta", kServer = "quorvex-fleet-console";
constexpr std::string_view kOthers[]{"ifupdown2",          "quorvex-mail-forward", "quorvex-mini-journalreader",
                                     "quorvex-jwo-helper", "vxq-xtermjs",          "zfsutils-linux"};

bool is_kernel(std::string_view name) { return name.starts_with("vxq-kernel-") || name.starts_with("quorvex-kernel"); }

}  // namespace

bool is_product_package(std::string_view name) {
  return is_kernel(name) || name == kProduct || name == kServer || std::ranges::count(kOthers, name);
}

std::vector<APTUpdateInfo> product_versions(std::vector<APTUpdateInfo> installed) {
  const auto find = [&](std::string_view name) {
    const auto known = std::ranges::find(installed, name, &APTUpdateInfo::Package);
    if (known != installed.end()) return *known;
    const std::string unknown = "unknown";
    // OldVersion stays empty, which tells this row from that of an installed package. The values
    // go by position, so they must follow the order of the members of APTUpdateInfo.
    return APTUpdateInfo{std::string(name), unknown, unknown, unknown, unknown, {}, unknown, unknown, unknown, {}};
  };
  utsname system;
  uname(&system);
  std::vector<APTUpdateInfo> all{find(kProduct), find(kServer)};
  all[0].ExtraInfo = fmt::format("running kernel: {}", system.release);
  const auto before = [](const auto& a, const auto& b) { return is_newer(*a.OldVersion, *b.OldVersion); };
  // Binary search behind the two fixed rows keeps the kernels sorted, newest first. `before`
  // dereferences OldVersion, so an installed kernel must have one.
  for (const APTUpdateInfo& package : installed)
    if (is_kernel(package.Package)) all.insert(std::upper_bound(all.begin() + 2, all.end(), package, before), package);
  for (std::string_view name : kOthers) all.push_back(find(name));
  return all;
}

}  // namespace apt

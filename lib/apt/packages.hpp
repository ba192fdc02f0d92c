// The packages of this host, as APT sees them. All this blocks.
#pragma once
#include "apt/records.hpp"

namespace apt {

struct PackageLists {
  // Installed packages that have another version to go to, then the packages that these would newly bring in.
  std::vector<APTUpdateInfo> upgradable;
  // The product, its kernels (newest first) and what it works with, whether installed or not.
  std::vector<APTUpdateInfo> product;
  timespec read_at = {};  // what changed since then is missing
};

// One pass over all packages takes a second and 50 MB, which are given back at the end. Passes take turns.
PackageLists read_package_lists();

}  // namespace apt

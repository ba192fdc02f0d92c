// What a node of a cluster tells about its packages.
#pragma once
#include "schema/record.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// One that can be upgraded.
struct AptUpdateInfo {
  AptUpdateInfoArch Arch;
  std::string Description;
  std::optional<std::string> NotifyStatus;
  std::optional<std::string> OldVersion;  // the one that is installed
  std::string Origin, Package, Priority, Section, Title, Version;

  static const schema::RecordOf<AptUpdateInfo> record;
};

// One that matters to the product, installed or not.
struct InstalledPackage : AptUpdateInfo {
  InstalledPackageCurrentState CurrentState;
  std::optional<std::string> ManagerVersion, RunningKernel;

  static const schema::RecordOf<InstalledPackage> record;
};

}  // namespace vxq

/*
 * Ties the structs for upgradable and installed packages to the API's names, which come from the
 * capitalized identifiers; the table for installed packages takes in the one for upgrades and so
 * has to follow it.
 */
#include "vxq-api-types/packages.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUpdate{
    members<&AptUpdateInfo::Arch, &AptUpdateInfo::Description, &AptUpdateInfo::NotifyStatus, &AptUpdateInfo::OldVersion,
            &AptUpdateInfo::Origin, &AptUpdateInfo::Package, &AptUpdateInfo::Priority, &AptUpdateInfo::Section,
            &AptUpdateInfo::Title, &AptUpdateInfo::Version>};
constinit const RecordOf<AptUpdateInfo> AptUpdateInfo::record{kUpdate};

static constexpr Fields kInstalled{
    kUpdate,
    members<&InstalledPackage::CurrentState, &InstalledPackage::ManagerVersion, &InstalledPackage::RunningKernel>};
constinit const RecordOf<InstalledPackage> InstalledPackage::record{kInstalled};

#include "vxq-api-types/sdn.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUnlockSdnConfig{field<&UnlockSdnConfig::force>("force"),
                                         field<&UnlockSdnConfig::lock_token>("lock-token")};
constinit const RecordOf<UnlockSdnConfig> UnlockSdnConfig::record{"UnlockSdnConfig", "", kUnlockSdnConfig};

static constexpr Fields kReloadSdn{field<&ReloadSdn::lock_token>("lock-token"),
                                   field<&ReloadSdn::release_lock>("release-lock")};
constinit const RecordOf<ReloadSdn> ReloadSdn::record{"ReloadSdn", "", kReloadSdn};

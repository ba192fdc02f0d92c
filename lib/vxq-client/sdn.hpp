// Software-defined networks.
#pragma once
#include "vxq-api-types/sdn.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

inline constexpr Call<void(CreateSdnController)> create_sdn_controller{"POST cluster/sdn/controllers"};
inline constexpr Call<void(UnlockSdnConfig)> unlock_sdn_config{"DELETE cluster/sdn/lock"};
inline constexpr Call<void(ReloadSdn)> rollback_sdn_config{"POST cluster/sdn/rollback"};
inline constexpr Call<VxqUpid(ReloadSdn)> apply_sdn_config{"PUT cluster/sdn"};

}  // namespace vxq

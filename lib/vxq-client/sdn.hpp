// Software-defined networks. Whoever changes them takes the lock first, and names it by its token.
#pragma once
#include "vxq-api-types/sdn.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

inline constexpr Call<std::string(LockSdnConfig)> lock_sdn_config{"POST cluster/sdn/lock"};
inline constexpr Call<void(UnlockSdnConfig)> unlock_sdn_config{"DELETE cluster/sdn/lock"};
inline constexpr Call<void(ReloadSdn)> rollback_sdn_config{"POST cluster/sdn/rollback"};
inline constexpr Call<VxqUpid(ReloadSdn)> apply_sdn_config{"PUT cluster/sdn"};

// A list shows the running configuration, or the one that isn't applied yet.
inline constexpr Call<std::vector<SdnZone>(std::optional<bool>, std::optional<bool>, std::optional<ListZonesType>)>
    list_sdn_zones{"GET cluster/sdn/zones?pending={pending}&running={running}&type={type}"};
inline constexpr Call<void(CreateSdnZone)> create_sdn_zone{"POST cluster/sdn/zones"};
inline constexpr Call<std::vector<SdnVnet>(std::optional<bool>, std::optional<bool>)> list_sdn_vnets{
    "GET cluster/sdn/vnets?pending={pending}&running={running}"};
inline constexpr Call<void(CreateSdnVnet)> create_sdn_vnet{"POST cluster/sdn/vnets"};
inline constexpr Call<std::vector<SdnController>(std::optional<bool>, std::optional<bool>,
                                                 std::optional<ListControllersType>)>
    list_sdn_controllers{"GET cluster/sdn/controllers?pending={pending}&running={running}&type={type}"};
inline constexpr Call<void(CreateSdnController)> create_sdn_controller{"POST cluster/sdn/controllers"};

inline constexpr Call<std::vector<SdnZoneIpVrf>(std::string, std::string)> get_sdn_zone_ip_vrf{
    "GET nodes/{node}/sdn/zones/{zone}/ip-vrf"};
inline constexpr Call<std::vector<SdnVnetMacVrf>(std::string, std::string)> get_sdn_vnet_mac_vrf{
    "GET nodes/{node}/sdn/vnets/{vnet}/mac-vrf"};

}  // namespace vxq

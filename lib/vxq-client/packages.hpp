// Packages of a node, and the support that is paid for it.
#pragma once
#include "apt/records.hpp"
#include "vxq-api-types/nodes.hpp"
#include "vxq-api-types/packages.hpp"
#include "vxq-api-types/upid.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

inline constexpr Call<std::vector<AptUpdateInfo>(std::string)> list_node_apt_updates{"GET nodes/{node}/apt/update"};
inline constexpr Call<std::vector<InstalledPackage>(std::string)> list_node_apt_versions{
    "GET nodes/{node}/apt/versions"};
inline constexpr Call<apt::APTRepositoriesResult(std::string)> get_node_apt_repositories{
    "GET nodes/{node}/apt/repositories"};
inline constexpr Call<std::string(std::string, std::string, std::optional<std::string>)> get_node_apt_changelog{
    "GET nodes/{node}/apt/changelog?name={name}&version={version}"};
inline constexpr Call<VxqUpid(std::string, UpdateNodeAptDatabase)> update_node_apt_database{
    "POST nodes/{node}/apt/update"};
inline constexpr Call<NodeSubscriptionInfo(std::string)> get_node_subscription{"GET nodes/{node}/subscription"};

}  // namespace vxq

// Packages of a backup server, and the support that is paid for it.
#pragma once
#include "apt/records.hpp"
#include "dqz-api-types/node.hpp"
#include "dqz-client/client.hpp"
#include "identity/upid.hpp"
#include "zek-api-types/subscriptions.hpp"

namespace dqz {

inline constexpr Call<std::vector<apt::APTUpdateInfo>()> list_dqz_apt_updates{"GET nodes/localhost/apt/update"};
inline constexpr Call<std::vector<apt::APTUpdateInfo>()> get_dqz_apt_versions{"GET nodes/localhost/apt/versions"};
inline constexpr Call<apt::APTRepositoriesResult()> get_dqz_apt_repositories{"GET nodes/localhost/apt/repositories"};
inline constexpr Call<std::string(std::string, std::optional<std::string>)> get_dqz_apt_changelog{
    "GET nodes/localhost/apt/changelog?name={name}&version={version}"};
inline constexpr Call<identity::Upid(UpdateAptDatabase)> update_dqz_apt_database{"POST nodes/localhost/apt/update"};
inline constexpr Call<zek::SubscriptionInfo()> get_dqz_node_subscription{"GET nodes/localhost/subscription"};

}  // namespace dqz

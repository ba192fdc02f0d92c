// The resources of the whole fleet, as one caller may see them and asks for them.
#pragma once
#include "async/async.hpp"
#include "router/environment.hpp"
#include "zek-api-types/resources.hpp"
#include "zek-config/remotes.hpp"

namespace server {

struct RemoteResourcesEntry {
  zek_config::Remote config;
  std::vector<zek::Resource> resources;
  std::optional<std::string> error;  // why there are none
};

struct ResourceQuery {
  std::uint64_t max_age = 30;  // of what was fetched before, in seconds
  std::string search = {};
  std::optional<std::string> view = {};
  std::optional<zek::ResourceType> type = {};
};

// In the order of the configuration. Without a caller, the system itself asks and sees everything.
Async<std::vector<RemoteResourcesEntry>> get_user_resources(ResourceQuery query,
                                                            std::optional<router::RpcEnvironment> caller = {});

}  // namespace server

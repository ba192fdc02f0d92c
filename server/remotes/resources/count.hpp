// How many resources of each kind there are, how they are doing and what they use, over all remotes.
#pragma once
#include "server/remotes/resources/gather.hpp"
#include "zek-api-types/resource_answers.hpp"

namespace server {

zek::ResourcesStatus count_resources(const std::vector<RemoteResourcesEntry>& entries);

}  // namespace server

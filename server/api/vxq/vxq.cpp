// The hypervisor clusters that the console manages.
#include "server/api/vxq/vxq.hpp"

#include "server/api/vxq/remotes.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"remotes", &cluster_remotes}});

constinit const Router vxq_directory{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

// Software-defined networks of all clusters together.
#include "server/api/sdn/sdn.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches =
    branches({{"controllers", &sdn_controllers}, {"vnets", &sdn_vnets}, {"zones", &sdn_zones}});

constinit const Router sdn = index_of<kBranches>;

}  // namespace api

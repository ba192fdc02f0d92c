// Software-defined networks of all clusters together.
#include "server/api/sdn/sdn.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories =
    subdirectories({{"controllers", &sdn_controllers}, {"vnets", &sdn_vnets}, {"zones", &sdn_zones}});

constinit const Router sdn = directory<kDirectories>;

}  // namespace api

#include "server/api/root.hpp"

#include "server/api/access/access.hpp"
#include "server/api/auto_installer/auto_installer.hpp"
#include "server/api/ceph/ceph.hpp"
#include "server/api/config/config.hpp"
#include "server/api/dqz/dqz.hpp"
#include "server/api/nodes/nodes.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/api/sdn/sdn.hpp"
#include "server/api/vxq/vxq.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"access", &access},
                                                     {"auto-install", &auto_installer},
                                                     {"ceph", &ceph_directory},
                                                     {"config", &config_directory},
                                                     {"dqz", &dqz_directory},
                                                     {"nodes", &nodes},
                                                     {"ping", &ping},
                                                     {"remotes", &remotes},
                                                     {"resources", &resources},
                                                     {"sdn", &sdn},
                                                     {"version", &version},
                                                     {"vxq", &vxq_directory}});

constinit const Router root{.get = &directory_index<kDirectories, NoParameters>, .subdirectories = kDirectories};

}  // namespace api

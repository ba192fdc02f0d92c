/*
 * Forms the top of the API's router tree: each name in the table leads to the router for that
 * part, and a GET on the root itself answers with an index of the table.
 */
#include "server/src/api/root.hpp"

#include "server/src/api/access/access.hpp"
#include "server/src/api/config/config.hpp"
#include "server/src/api/dqz/dqz.hpp"
#include "server/src/api/nodes/nodes.hpp"
#include "server/src/api/ping.hpp"
#include "server/src/api/remotes/remotes.hpp"
#include "server/src/api/resources.hpp"
#include "server/src/api/vxq/vxq.hpp"

using namespace router;

namespace api {

// A new top-level part needs an entry here; that makes it both reachable and listed.
static constexpr auto kDirectories = subdirectories({{"access", &access},
                                                     {"config", &config_directory},
                                                     {"dqz", &dqz_directory},
                                                     {"nodes", &nodes},
                                                     {"ping", &ping},
                                                     {"remotes", &remotes},
                                                     {"resources", &resources},
                                                     {"version", &version},
                                                     {"vxq", &vxq_directory}});

// The index takes NoParameters explicitly, where the access and config directories rely on the
// default.
constinit const Router root{.get = &directory_index<kDirectories, NoParameters>, .subdirectories = kDirectories};

}  // namespace api

/*
 * Joins the top-level routers of the API into one table and puts the root router on top of it. The
 * same table serves for finding the next router and for answering GET on the root with an index,
 * so the two cannot differ.
 */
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

// Holds addresses of routers, not copies. A new branch needs its router declared in an included
// header and an entry here; the key is the path segment in the URL.
static constexpr auto kBranches = branches({{"access", &access},
                                            {"auto-install", &auto_installer},
                                            {"ceph", &ceph_branch},
                                            {"config", &config_branch},
                                            {"dqz", &dqz_branch},
                                            {"nodes", &nodes},
                                            {"ping", &ping},
                                            {"remotes", &remotes},
                                            {"resources", &resources},
                                            {"sdn", &sdn},
                                            {"version", &version},
                                            {"vxq", &vxq_branch}});

constinit const Router root{.get = &branch_index<kBranches, NoParameters>, .branches = kBranches};

}  // namespace api

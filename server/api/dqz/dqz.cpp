// The backup servers that the console manages.
#include "server/api/dqz/dqz.hpp"

#include "server/api/remotes/new_remote.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches = branches({{"probe-tls", &probe_backup_server},
                                            {"realms", &realms_of_backup_server},
                                            {"remotes", &backup_servers},
                                            {"scan", &scan_backup_server}});

constinit const Router dqz_branch = index_of<kBranches>;

}  // namespace api

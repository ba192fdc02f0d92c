#include "server/api/remotes/remotes.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches = branches({{"metric-collection", &metric_collection},
                                            {"remote", &remote},
                                            {"tasks", &remote_tasks},
                                            {"updates", &remote_updates}});

constinit const Router remotes = index_of<kBranches>;

}  // namespace api

#include "server/api/remotes/remotes.hpp"

#include "server/api/remotes/remote.hpp"
#include "server/api/remotes/tasks.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"remote", &remote}, {"tasks", &remote_tasks}});

constinit const Router remotes{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

// The backup servers that the console manages.
#include "server/api/dqz/dqz.hpp"

#include "server/api/dqz/remotes.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"remotes", &backup_servers}});

constinit const Router dqz_directory{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

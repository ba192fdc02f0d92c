// The configuration of realms and second factors.
#include "server/api/config/access/access.hpp"

using namespace router;

namespace api {

static constexpr std::array<Subdirectory, 0> kDirectories{};

constinit const Router config_access{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

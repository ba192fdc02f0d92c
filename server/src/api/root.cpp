#include "server/src/api/root.hpp"

#include "server/src/api/ping.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"ping", &ping}, {"version", &version}});

constinit const Router root{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

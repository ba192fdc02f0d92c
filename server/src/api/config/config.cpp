#include "server/src/api/config/config.hpp"

#include "server/src/api/config/notes.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"notes", &notes}});

constinit const Router config_directory{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

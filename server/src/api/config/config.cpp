/*
 * Joins the access, notes and views routers into the configuration directory and serves an index
 * of them from the same table.
 */
#include "server/src/api/config/config.hpp"

#include "server/src/api/config/access/access.hpp"
#include "server/src/api/config/notes.hpp"
#include "server/src/api/config/views.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"access", &config_access}, {"notes", &notes}, {"views", &views}});

constinit const Router config_directory{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

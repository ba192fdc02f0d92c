/*
 * Joins the routers of the configuration's branches under one router, made by index_of from the
 * table of names. Each branch is referred to by address only, so its methods can change without
 * touching this table.
 */
#include "server/api/config/config.hpp"

#include "server/api/config/access/access.hpp"
#include "server/api/config/acme/acme.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches = branches({{"access", &config_access},
                                            {"acme", &acme_branch},
                                            {"certificate", &certificate_settings},
                                            {"notes", &notes},
                                            {"views", &views}});

constinit const Router config_branch = index_of<kBranches>;

}  // namespace api

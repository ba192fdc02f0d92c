/*
 * Gathers the routers of the access branches, each defined in a source file of its own, under
 * their path names and builds the index router from them.
 */
#include "server/api/access/access.hpp"

using namespace router;

namespace api {

// Only addresses are stored, so the order in which the routers are initialised doesn't matter.
static constexpr auto kBranches = branches({{"acl", &acl},
                                            {"domains", &domains},
                                            {"openid", &openid_logins},
                                            {"permissions", &permissions},
                                            {"roles", &roles},
                                            {"tfa", &second_factors},
                                            {"ticket", &ticket},
                                            {"users", &users}});

constinit const Router access = index_of<kBranches>;

}  // namespace api

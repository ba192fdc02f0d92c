/*
 * Ties the routers for access control together under one directory, whose GET handler is an index
 * made from the same table.
 */
#include "server/src/api/access/access.hpp"

#include "server/src/api/access/acl.hpp"
#include "server/src/api/access/domains.hpp"
#include "server/src/api/access/permissions.hpp"
#include "server/src/api/access/roles.hpp"
#include "server/src/api/access/ticket.hpp"
#include "server/src/api/access/users.hpp"

using namespace router;

namespace api {

// Pairs each path name with the address of the router that serves it.
static constexpr auto kDirectories = subdirectories({{"acl", &acl},
                                                     {"domains", &domains},
                                                     {"permissions", &permissions},
                                                     {"roles", &roles},
                                                     {"ticket", &ticket},
                                                     {"users", &users}});

// The table serves twice, for the index and for routing, so the two can't disagree.
constinit const Router access{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

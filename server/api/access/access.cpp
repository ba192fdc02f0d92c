#include "server/api/access/access.hpp"

#include "server/api/access/acl.hpp"
#include "server/api/access/domains.hpp"
#include "server/api/access/openid.hpp"
#include "server/api/access/permissions.hpp"
#include "server/api/access/roles.hpp"
#include "server/api/access/tfa.hpp"
#include "server/api/access/ticket.hpp"
#include "server/api/access/users.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"acl", &acl},
                                                     {"domains", &domains},
                                                     {"openid", &openid_logins},
                                                     {"permissions", &permissions},
                                                     {"roles", &roles},
                                                     {"tfa", &second_factors},
                                                     {"ticket", &ticket},
                                                     {"users", &users}});

constinit const Router access{.get = &directory_index<kDirectories>, .subdirectories = kDirectories};

}  // namespace api

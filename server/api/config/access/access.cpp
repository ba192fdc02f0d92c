// The configuration of realms and second factors.
#include "server/api/config/access/access.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches =
    branches({{"ad", &config_ad}, {"ldap", &config_ldap}, {"openid", &config_openid}, {"tfa", &config_tfa}});

constinit const Router config_access = index_of<kBranches>;

}  // namespace api

#include "server/api/access/roles.hpp"

#include "access-control/privileges.hpp"
#include "access-control/users.hpp"

using namespace router;

namespace api {
namespace {

struct RoleListItem {
  std::string roleid;
  std::vector<std::string> privs;
  std::optional<std::string> comment;
};

std::vector<RoleListItem> list_roles(NoParameters, RpcEnvironment) {
  std::vector<RoleListItem> list;
  for (const access_control::AclRole& role : access_control::kRoles) {
    RoleListItem& item =
        list.emplace_back(std::string(role.name), std::vector<std::string>(), std::string(role.comment));
    for (const access_control::Privilege& privilege : access_control::kPrivileges)
      if (role.privileges & privilege.bit) item.privs.emplace_back(privilege.name);
  }
  return list;
}

}  // namespace
}  // namespace api

template <>
struct schema::describe<api::RoleListItem> {
  using T = api::RoleListItem;
  static constexpr Schema kPrivilege{StringSchema{.description = "A Privilege"}};
  static constexpr Fields fields{field<&T::roleid>("roleid", "The id of the role"),
                                 field<&T::privs>("privs", "List of Privileges", ArraySchema{.items = &kPrivilege}),
                                 field<&T::comment>("comment", "", access_control::kComment)};
  static constexpr Record record{"RoleListItem",
                                 "A struct that the describes a role and shows the associated privileges.", fields};
};

namespace api {

static constexpr ApiMethod kList =
    api_method<list_roles>({.description = "A list of available roles", .access = &anybody});

constinit const Router roles{.get = &kList};

}  // namespace api

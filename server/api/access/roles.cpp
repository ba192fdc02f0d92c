/*
 * Serves the built-in roles with the names of their privileges. The list is built anew for each
 * request from two constant tables, with each role's bit mask spelled out through the privilege
 * table, so no configuration is read.
 */
#include "access-control/privileges.hpp"
#include "access-control/users.hpp"
#include "server/api/access/access.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct RoleListItem {
  std::string roleid;
  std::vector<std::string> privs;
  std::optional<std::string> comment;

  static constexpr Schema kPrivilege{StringSchema{.description = "A Privilege"}};

  static constexpr RecordOptions options{.description =
                                             "A struct that the describes a role and shows the associated privileges."};
  static constexpr auto fields() {
    return Fields{field<&RoleListItem::roleid>("The id of the role"),
                  field<&RoleListItem::privs>("List of Privileges", ArraySchema{.items = &kPrivilege}),
                  field<&RoleListItem::comment>(access_control::kComment)};
  }
};

// Roles come in the order of kRoles, and the names within a role in that of kPrivileges.
std::vector<RoleListItem> list_roles(NoParameters, RpcEnvironment) {
  std::vector<RoleListItem> list;
  for (const access_control::AclRole& role : access_control::kRoles) {
    // The reference holds until the next emplace_back, which may move the items.
    RoleListItem& item =
        list.emplace_back(std::string(role.name), std::vector<std::string>(), std::string(role.comment));
    // A mask of 0b101 yields the names of the first and third bits.
    for (const access_control::Privilege& privilege : access_control::kPrivileges)
      if (role.privileges & privilege.bit) item.privs.emplace_back(privilege.name);
  }
  return list;
}

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_roles>({.description = "A list of available roles", .access = &anybody});

constinit const Router roles{.get = &kList};

}  // namespace api

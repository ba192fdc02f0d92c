// The kinds of things that the system manages, as API clients and configuration files name them.
#pragma once
#include "schema/enumeration.hpp"

namespace zek {

enum class RemoteType { vxq, dqz };
constexpr auto words(RemoteType) {
  return schema::enumeration({{"vxq", "A Quorvex VXQ node."}, {"dqz", "A Quorvex DQZ node."}});
}
enum class ResourceType { storage, qemu, lxc, network, datastore, node };
constexpr auto words(ResourceType) {
  return schema::enumeration({{"storage", "VXQ Storage Resource"},
                              {"qemu", "VXQ Qemu Resource"},
                              {"lxc", "VXQ LXC Resource"},
                              {"network", "VXQ Network Resource"},
                              {"datastore", "DQZ Datastore Resource"},
                              {"node", "Node resource"}});
}
enum class RealmType { pam, zek, openid, ad, ldap };
constexpr auto words(RealmType) {
  return schema::enumeration({{"pam", "The PAM realm"},
                              {"zek", "The ZEK realm"},
                              {"openid", "An OpenID Connect realm"},
                              {"ad", "An Active Directory realm"},
                              {"ldap", "An LDAP realm"}});
}
enum class TaskStateType { ok, warning, error, unknown };
constexpr auto words(TaskStateType) {
  return schema::enumeration({{"ok", "Ok"}, {"warning", "Warning"}, {"error", "Error"}, {"unknown", "Unknown"}});
}

ResourceType parse_resource_type(std::string_view word);

// What the closing line of a task's log says: "OK", "WARNINGS: 3", "unknown" or an error.
TaskStateType task_state_type_from_status(std::string_view status);

}  // namespace zek

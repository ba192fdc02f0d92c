// The kinds of things that the system manages, as API clients and configuration files name them.
#pragma once
#include "schema/enumeration.hpp"

namespace zek {

enum class RemoteType { vxq, dqz };
enum class ResourceType { storage, qemu, lxc, network, datastore, node };
enum class RealmType { pam, zek, openid, ad, ldap };
enum class TaskStateType { ok, warning, error, unknown };

ResourceType parse_resource_type(std::string_view word);

// What the closing line of a task's log says: "OK", "WARNINGS: 3", "unknown" or an error.
TaskStateType task_state_type_from_status(std::string_view status);

}  // namespace zek

template <>
struct schema::describe<zek::RemoteType> {
  static constexpr auto words = enumeration({{"vxq", "A Quorvex VXQ node."}, {"dqz", "A Quorvex DQZ node."}});
};

template <>
struct schema::describe<zek::ResourceType> {
  static constexpr auto words = enumeration({{"storage", "VXQ Storage Resource"},
                                             {"qemu", "VXQ Qemu Resource"},
                                             {"lxc", "VXQ LXC Resource"},
                                             {"network", "VXQ Network Resource"},
                                             {"datastore", "DQZ Datastore Resource"},
                                             {"node", "Node resource"}});
};

template <>
struct schema::describe<zek::RealmType> {
  static constexpr auto words = enumeration({{"pam", "The PAM realm"},
                                             {"zek", "The ZEK realm"},
                                             {"openid", "An OpenID Connect realm"},
                                             {"ad", "An Active Directory realm"},
                                             {"ldap", "An LDAP realm"}});
};

template <>
struct schema::describe<zek::TaskStateType> {
  static constexpr auto words =
      enumeration({{"ok", "Ok"}, {"warning", "Warning"}, {"error", "Error"}, {"unknown", "Unknown"}});
};

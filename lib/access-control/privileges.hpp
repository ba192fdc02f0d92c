// What a caller may be allowed to do, the roles that combine it, and the places where roles can be given.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "identity/userid.hpp"
#include "router/permission.hpp"

namespace access_control {

inline constexpr std::uint64_t kSystemAudit = 0x1, kSystemModify = 0x2, kSysConsole = 0x4, kSysPowerManagement = 0x8,
                               kResourceAudit = 0x10, kResourceManage = 0x20, kResourceModify = 0x40,
                               kResourceCreate = 0x80, kResourceDelete = 0x100, kResourceMigrate = 0x200,
                               kAccessAudit = 0x400, kAccessModify = 0x800, kRealmAllocate = 0x1000;

struct Privilege {
  std::string_view name;
  std::uint64_t bit;
};
inline constexpr std::array kPrivileges{
    Privilege{"System.Audit", kSystemAudit},       Privilege{"System.Modify", kSystemModify},
    Privilege{"Sys.Console", kSysConsole},         Privilege{"Sys.PowerManagement", kSysPowerManagement},
    Privilege{"Resource.Audit", kResourceAudit},   Privilege{"Resource.Manage", kResourceManage},
    Privilege{"Resource.Modify", kResourceModify}, Privilege{"Resource.Create", kResourceCreate},
    Privilege{"Resource.Delete", kResourceDelete}, Privilege{"Resource.Migrate", kResourceMigrate},
    Privilege{"Access.Audit", kAccessAudit},       Privilege{"Access.Modify", kAccessModify},
    Privilege{"Realm.Allocate", kRealmAllocate}};

struct AclRole {
  std::string_view name;
  std::uint64_t privileges;
  std::string_view comment;
};
inline constexpr std::array kRoles{
    AclRole{"Administrator", ~std::uint64_t{0}, "Administrators can inspect and modify the system."},
    AclRole{"Auditor", kSystemAudit | kResourceAudit | kAccessAudit,
            "An Auditor can inspect many aspects of the system, but not change them."}};
const AclRole* find_role(std::string_view name);

// "Resource.Audit on /resource/{remote}": what one must have for a method.
std::string to_text(const router::Permission& permission);

// root@pam itself; its tokens are ordinary ones.
bool is_superuser(const identity::Authid& id);

// Where methods ask for a right, and roles can be given: at each of these places and at all above it. "*" is any name.
inline constexpr std::string_view kPlaces[] = {"access/acl",
                                               "access/domains",
                                               "access/users",
                                               "resource/*/datastore/*",
                                               "resource/*/guest/*",
                                               "resource/*/node/*/system",
                                               "resource/*/storage/*",
                                               "system/auto-installation",
                                               "system/certificates",
                                               "system/log",
                                               "system/network/dns",
                                               "system/network/interfaces/*",
                                               "system/notes",
                                               "system/status",
                                               "system/tasks",
                                               "system/time",
                                               "view/*"};

// The components of a path like /resource/cluster-1; empty ones are dropped.
std::vector<std::string_view> split_acl_path(std::string_view path);

// Refuses paths that lead nowhere in this system.
void check_acl_path(std::string_view path);

}  // namespace access_control

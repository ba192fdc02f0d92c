#include <gtest/gtest.h>

#include "access-control/privileges.hpp"
#include "server/api/root.hpp"
#include "text/utf8.hpp"

using namespace access_control;

namespace api {
namespace {

// The places where a right is needed don't always follow the path of the method.
TEST(ClusterMethods, NeedTheirRights) {
  constexpr std::string_view kCluster = "resource/{remote}", kNode = "resource/{remote}/node/{node}",
                             kStorage = "resource/{remote}/storage/{storage}",
                             kGuest = "resource/{remote}/guest/{vmid}";
  struct {
    std::string_view http_method, path, place;
    std::uint64_t right;
  } methods[] = {{"GET", "cluster-nextid", kCluster, kResourceAudit},
                 {"GET", "cluster-status", kCluster, kResourceAudit},
                 {"GET", "firewall/options", kCluster, kResourceAudit},
                 {"PUT", "firewall/options", kCluster, kSystemModify},
                 {"GET", "firewall/rules", kCluster, kResourceAudit},
                 {"GET", "firewall/status", kCluster, kResourceAudit},
                 {"GET", "lxc", kCluster, kResourceAudit},
                 {"GET", "lxc/1/firewall/options", kGuest, kResourceAudit},
                 {"PUT", "lxc/1/firewall/options", kGuest, kResourceModify},
                 {"GET", "lxc/1/firewall/rules", kGuest, kResourceAudit},
                 {"POST", "lxc/1/shutdown", kGuest, kResourceManage},
                 {"POST", "lxc/1/start", kGuest, kResourceManage},
                 {"POST", "lxc/1/stop", kGuest, kResourceManage},
                 {"GET", "nodes", kCluster, kResourceAudit},
                 {"GET", "nodes/n/config", kNode, kResourceAudit},
                 {"GET", "nodes/n/firewall/options", kCluster, kResourceAudit},
                 {"PUT", "nodes/n/firewall/options", kCluster, kResourceModify},
                 {"GET", "nodes/n/firewall/rules", kCluster, kResourceAudit},
                 {"GET", "nodes/n/firewall/status", kCluster, kResourceAudit},
                 {"GET", "nodes/n/network", kNode, kResourceAudit},
                 {"GET", "nodes/n/status", kNode, kResourceAudit},
                 {"GET", "nodes/n/storage", kNode, kResourceAudit},
                 {"GET", "nodes/n/storage/s/status", kStorage, kResourceAudit},
                 {"GET", "options", kCluster, kResourceAudit},
                 {"GET", "qemu", kCluster, kResourceAudit},
                 {"GET", "qemu/1/firewall/options", kGuest, kResourceAudit},
                 {"PUT", "qemu/1/firewall/options", kGuest, kResourceModify},
                 {"GET", "qemu/1/firewall/rules", kGuest, kResourceAudit},
                 {"POST", "qemu/1/resume", kGuest, kResourceManage},
                 {"POST", "qemu/1/shutdown", kGuest, kResourceManage},
                 {"POST", "qemu/1/start", kGuest, kResourceManage},
                 {"POST", "qemu/1/stop", kGuest, kResourceManage},
                 {"GET", "resources", kCluster, kResourceAudit},
                 {"GET", "tasks", kCluster, kResourceAudit},
                 {"DELETE", "tasks/t", kCluster, kResourceManage},
                 {"GET", "tasks/t/log", kCluster, kResourceAudit},
                 {"GET", "tasks/t/status", kCluster, kResourceAudit}};
  for (const auto& [http_method, path, place, right] : methods) {
    const std::string whole = fmt::format("vxq/remotes/r/{}", path);
    router::PathParameters parameters;
    const auto* method = router::lookup_method(root, text::split(whole, '/'), http_method, parameters);
    ASSERT_TRUE(method) << path;
    EXPECT_EQ(method->access->name, place) << path;
    EXPECT_EQ(method->access->privileges, right) << path;
    EXPECT_FALSE(method->access->partial) << path;
  }
}

}  // namespace
}  // namespace api

/*
 * Checks for a sample of cluster methods which privilege they demand, and on which resource path.
 * The one test resolves each row's path from the API root and compares the access record of the
 * method it finds with the row. It calls no method, so it needs no cluster.
 */
#include <gtest/gtest.h>

#include "access-control/privileges.hpp"
#include "server/api/root.hpp"
#include "text/utf8.hpp"

using namespace access_control;

namespace api {
namespace {

// The places where a right is needed don't always follow the path of the method.
TEST(ClusterMethods, NeedTheirRights) {
  // These are compared as templates, placeholders included: {remote} stays as it is although the
  // path looked up has r in that position.
  constexpr std::string_view kCluster = "resource/{remote}", kNode = "resource/{remote}/node/{node}",
                             kStorage = "resource/{remote}/storage/{storage}",
                             kGuest = "resource/{remote}/guest/{vmid}";
  struct {
    std::string_view http_method, path, place;
    std::uint64_t right;
  } methods[] = {{"PUT", "firewall/options", kCluster, kSystemModify},
                 {"PUT", "lxc/1/firewall/options", kGuest, kResourceModify},
                 {"GET", "nodes/n/firewall/options", kCluster, kResourceAudit},
                 {"PUT", "nodes/n/firewall/options", kCluster, kResourceModify},
                 {"GET", "nodes/n/firewall/rules", kCluster, kResourceAudit},
                 {"GET", "nodes/n/firewall/status", kCluster, kResourceAudit},
                 {"GET", "nodes/n/status", kNode, kResourceAudit},
                 {"GET", "nodes/n/storage", kNode, kResourceAudit},
                 {"GET", "nodes/n/storage/s/status", kStorage, kResourceAudit},
                 {"POST", "qemu/1/start", kGuest, kResourceManage},
                 {"DELETE", "tasks/t", kCluster, kResourceManage}};
  for (const auto& [http_method, path, place, right] : methods) {
    const std::string whole = fmt::format("vxq/remotes/r/{}", path);
    router::PathParameters parameters;
    const auto* method = router::lookup_method(root, text::split(whole, '/'), http_method, parameters);
    // Ends the whole test when a path leads to no method, because the lines below dereference the
    // pointer. A mere mismatch there lets the remaining rows run.
    ASSERT_TRUE(method) << path;
    EXPECT_EQ(method->access->name, place) << path;
    // Equality, not a test for one bit: a method that asks for more rights than the row names
    // fails too.
    EXPECT_EQ(method->access->privileges, right) << path;
    EXPECT_FALSE(method->access->partial) << path;
  }
}

}  // namespace
}  // namespace api

/*
 * Checks the permissions in the real route table against fixed expectations, without calling a
 * method. One test looks up chosen paths and compares the place and right they ask for; the other
 * walks the whole tree from root, gathers the places and compares them with those where a right
 * can be given. A new route with a new kind of place therefore needs a matching change in access
 * control, or the second test fails.
 */
#include <gtest/gtest.h>
#include <set>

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
  // The path is relative to the remote; the place is the template as declared, with its names in
  // braces not yet filled in.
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
    // The pieces are views into whole, which must outlive them.
    const auto* method = router::lookup_method(root, text::split(whole, '/'), http_method, parameters);
    // Asserted, not expected, since the lines below dereference the pointer. A missing method ends
    // the test.
    ASSERT_TRUE(method) << path;
    EXPECT_EQ(method->access->name, place) << path;
    // Compared bit for bit: a method that asked for a further right besides would fail, too.
    EXPECT_EQ(method->access->privileges, right) << path;
    EXPECT_FALSE(method->access->partial) << path;
  }
}

// Adds the places where the methods of the router and below it ask for a right.
void find_places(const router::Permission& access, std::set<std::string>& places) {
  if (access.kind == router::Permission::Kind::privilege) {
    std::vector<std::string_view> names = text::split(access.name, '/');
    for (std::string_view& name : names)
      if (name.starts_with('{')) name = "*";
    places.insert(fmt::format("{}", fmt::join(names, "/")));
  }
  // Combined permissions hold others inside, to any depth.
  for (const auto& inner : access.inner) find_places(inner, places);
}
// Goes down both the named branches and the one that matches any name; without the latter,
// everything below a parameter such as the remote would be missed.
void find_places(const router::Router& router, std::set<std::string>& places) {
  for (const auto* method : {router.get, router.put, router.post, router.del})
    if (method) find_places(*method->access, places);
  for (const auto& child : router.branches) find_places(*child.router, places);
  if (router.match_all.router) find_places(*router.match_all.router, places);
}

TEST(Rights, CanBeGivenWhereMethodsAskForThem) {
  // These two wouldn't turn up in the walk, which sees declared permissions alone.
  std::set<std::string> asked{"access/acl", "system/tasks"};  // by the methods themselves
  find_places(root, asked);
  // Both directions count: each place asked for must be a valid one to give a right at, and each
  // listed place must be asked for somewhere, so that no right can be given without effect.
  for (const std::string& place : asked) EXPECT_NO_THROW(check_acl_path(place));
  for (const std::string_view place : kPlaces) EXPECT_TRUE(asked.contains(std::string(place))) << place;
}

}  // namespace
}  // namespace api

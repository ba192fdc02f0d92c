/*
 * Checks classify_repository_status against a table of enabled repositories, each with and without
 * an error in the result.
 */
#include "server/remotes/updates/node.hpp"

#include <gtest/gtest.h>

#include "text/utf8.hpp"

namespace server::remote_updates {
namespace {

TEST(RepositoryStatus, FollowsFromWhatIsEnabled) {
  // The rows cover the precedence of the statuses and the handles that mustn't count.
  // "ceph-umbrella-test" has to be an unknown handle: if it were known, its component would make
  // that row "non-production-ready" instead of "ok".
  const struct {
    std::string_view enabled;
    bool subscription;
    std::string_view status;
  } cases[] = {
      {"enterprise", true, "ok"},
      {"enterprise", false, "missing-subscription-for-enterprise"},
      {"enterprise ceph-squid-enterprise main staging", true, "ok"},
      {"enterprise test", false, "missing-subscription-for-enterprise"},
      {"enterprise test", true, "non-production-ready"},
      {"enterprise ceph-tentacle-no-subscription", true, "non-production-ready"},
      {"no-subscription", false, "non-production-ready"},
      {"no-subscription ceph-squid-enterprise", false, "missing-subscription-for-enterprise"},
      {"ceph-squid-enterprise ceph-squid-test", true, "no-product-repository"},
      {"debian-main dqz-client-test future", true, "no-product-repository"},
      {"enterprise future ceph-umbrella-test debian-test", true, "ok"},
      {"", true, "no-product-repository"},
  };
  for (const auto& [enabled, subscription, status] : cases) {
    apt::APTRepositoriesResult repositories;
    // Two repositories that aren't enabled, one with the status false and one without any, are in
    // each case. If they counted, the row with nothing enabled would no longer say
    // "no-product-repository".
    repositories.standard_repos = {{.handle = apt::APTRepoHandle::parse("test"), .status = false},
                                   {.handle = apt::APTRepoHandle::parse("enterprise")}};
    // An empty piece, as the last row may give, is no handle and is left out.
    for (std::string_view handle : text::split(enabled, ' '))
      if (!handle.empty())
        repositories.standard_repos.push_back({.handle = apt::APTRepoHandle::parse(handle), .status = true});
    EXPECT_EQ(schema::name_of(classify_repository_status(repositories, subscription)), status) << enabled;
    // One error, even without content, outweighs whatever the row has enabled.
    repositories.errors.emplace_back();
    EXPECT_EQ(schema::name_of(classify_repository_status(repositories, subscription)), "error");
  }
}

}  // namespace
}  // namespace server::remote_updates

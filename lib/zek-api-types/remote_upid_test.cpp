/*
 * Checks the text form of task names in three steps: reading and writing them, comparing them with
 * a remote, and accepting the shorter forms that callers may use. Two sample identifiers, one for
 * each kind, run through all the tests.
 */
#include "zek-api-types/remote_upid.hpp"

#include <gtest/gtest.h>

#include "text/testing.hpp"

namespace zek {
namespace {

// Contains a '!' of its own, so each test that puts a remote in front also shows that the split is
// at the first one.
const std::string kOfCluster = "UPID:node1:0000000A:00001000:5F5E1000:qmstart:100:root@pam!t:";
const std::string kOfBackupServer = "UPID:node1:0000000A:00001000:00000001:5F5E1000:gc:store:root@pam:";

// Gives either the text written back or the message of the error, so both can be compared as
// strings.
std::string written(std::string_view text) {
  return outcome([&] { return RemoteUpid::parse(text).to_string(); });
}

TEST(RemoteUpid, AlwaysSaysItsKind) {
  EXPECT_EQ(written("r1!" + kOfCluster), "vxq:r1!" + kOfCluster);
  EXPECT_EQ(written("vxq:r1!" + kOfCluster), "vxq:r1!" + kOfCluster);
  EXPECT_EQ(written("r1!" + kOfBackupServer), "dqz:r1!" + kOfBackupServer);
  // Passes because a written kind keeps the identifier from being parsed.
  EXPECT_EQ(written("dqz:r1!anything"), "dqz:r1!anything");

  EXPECT_EQ(written(kOfBackupServer), "missing '!' separator in remote upid");
  EXPECT_EQ(written("a!b!c"), "invalid upid: b!c");
  EXPECT_EQ(written("!" + kOfCluster), "bad remote id in remote upid");
  // Splits into the kind x and the remote y:z. The remote is checked first, hence this message and
  // not the one about an unknown kind.
  EXPECT_EQ(written("x:y:z!" + kOfCluster), "bad remote id in remote upid");
  EXPECT_EQ(written("foo:r1!" + kOfCluster), "unknown variant `foo`, expected `vxq` or `dqz`");
}

TEST(RemoteUpid, BelongsToOneRemote) {
  const RemoteUpid task = RemoteUpid::create("r1", kOfCluster);
  EXPECT_NO_THROW(task.check_owner("r1", RemoteType::vxq));
  EXPECT_THROW(task.check_owner("R1", RemoteType::vxq), Error);
  EXPECT_THROW(task.check_owner("r1", RemoteType::dqz), Error);
  EXPECT_EQ(task.vxq_upid().node, "node1");
  EXPECT_THROW(RemoteUpid::create("r1", kOfBackupServer).vxq_upid(), Error);
}

TEST(RemoteUpid, MayBeNamedAsItsRemoteDoes) {
  const std::pair<RemoteType, std::string> kinds[] = {{RemoteType::vxq, kOfCluster},
                                                      {RemoteType::dqz, kOfBackupServer}};
  for (const auto& [type, upid] : kinds) {
    const std::string whole = RemoteUpid{"r1", upid, type}.to_string();
    for (const std::string& text : {upid, "r1!" + upid, whole})
      EXPECT_EQ(RemoteUpid::of_remote("r1", type, text).to_string(), whole);
    // The first seven characters of whole are the kind, the colon, r1 and '!', for example
    // vxq:r1!, so the path after them stands where the identifier belongs. UPID:/ takes the branch
    // for bare identifiers and fails when parsed.
    for (const std::string& text : {"r2!" + upid, whole.substr(0, 7) + "../../access/users/ben", std::string("UPID:/")})
      EXPECT_THROW(RemoteUpid::of_remote("r1", type, text), Error) << text;
  }
}

}  // namespace
}  // namespace zek

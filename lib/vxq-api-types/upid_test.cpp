/*
 * Checks that `VxqUpid::parse` takes an identifier apart, keeps its original text, and throws
 * `Error` on malformed input.
 */
#include "vxq-api-types/upid.hpp"

#include <gtest/gtest.h>

#include "text/error.hpp"

namespace vxq {
namespace {

TEST(VxqUpid, KeepsTheTextByWhichTheClusterKnowsTheTask) {
  const VxqUpid upid =
      VxqUpid::parse("UPID:node-1:0001e240:100A1B2C3:6651F0A2:imgdel:local-disk\\x2d0@pool:root@pam!t:");
  EXPECT_EQ(upid.node, "node-1");
  EXPECT_EQ(upid.pid, 123456);
  // Nine digits, past 32 bits: a 32-bit field would cut the value.
  EXPECT_EQ(upid.pstart, 0x100A1B2C3u);
  EXPECT_EQ(upid.starttime, 0x6651F0A2);
  EXPECT_EQ(upid.wtype, "imgdel");
  // In the escaped id `-` stands for `/`, and `\x2d` for a real `-`.
  EXPECT_EQ(upid.wid, "local/disk-0@pool");
  EXPECT_EQ(upid.authid, "root@pam!t");
  EXPECT_EQ(upid.to_string(), "UPID:node-1:0001e240:100A1B2C3:6651F0A2:imgdel:local-disk\\x2d0@pool:root@pam!t:");
  // An empty id between two colons gives no `wid`, not an empty string.
  EXPECT_EQ(VxqUpid::parse("UPID:n:FFFFFFFF:00000001:00000000:t::u:").wid, std::nullopt);
}

TEST(VxqUpid, RefusesWhatNoClusterWrites) {
  // The last text passes the pattern, as its id has neither colon nor space; the throw has to come
  // from unescaping `\y41`. The one with an extra field fails because its `::` falls where
  // `authid` needs at least one character.
  for (std::string_view bad : {
           "UPID:n:0000000A:00000001:5F5E1000:t::u",              // no colon at the end
           "UPID:n:0000000A:00000001:5F5E1000:t::u:\n",           //
           "UPID:n:0000000A:00000001:05F5E1000:t::u:",            // 9 digits
           "UPID:n:0000000A:00000001:00000000:5F5E1000:t::u@r:",  // of a backup server
           "UPID:n:0000000A:00000001:5F5E1000:t:\\y41:u:",
       })
    EXPECT_THROW(VxqUpid::parse(bad), Error) << bad;
}

}  // namespace
}  // namespace vxq

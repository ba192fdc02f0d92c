#include "identity/upid.hpp"

#include <gtest/gtest.h>

#include "text/error.hpp"

namespace identity {
namespace {

static_assert(schema::TextForm<Upid>);

TEST(Upid, CreatedOnesReadBackTheSame) {
  struct Case {
    std::optional<std::string> id;
    std::string written;
  };
  std::uint64_t number = create_upid("t", {}, "root@pam").task_id;
  for (const auto& [id, written] : std::vector<Case>{
           {{}, ""}, {"a/b.c", "a-b.c"}, {"-x", R"(\x2dx)"}, {".x", R"(\x2ex)"}, {"\u00E4: ", R"(\xc3\xa4\x3a\x20)"}}) {
    Upid upid = create_upid("aptupdate", id, "root@pam!token");
    std::string text = upid.to_string();
    EXPECT_TRUE(text.ends_with(":aptupdate:" + written + ":root@pam!token:")) << text;
    EXPECT_EQ(Upid::parse(text), upid) << text;
    EXPECT_EQ(upid.task_id, ++number);
  }
  EXPECT_THROW(create_upid("a b", {}, "root@pam"), Error);
  EXPECT_THROW(create_upid("a", {}, "a:b"), Error);
}

TEST(Upid, ParsesOnlyItsOwnForm) {
  Upid upid = Upid::parse("UPID:n-1:0000000a:123456789:00000000000000FF:5F5E1000:t:\\x2D:u@r:");
  EXPECT_EQ(upid.pid, 10);
  EXPECT_EQ(upid.pstart, 0x123456789u);
  EXPECT_EQ(upid.task_id, 255u);
  EXPECT_EQ(upid.starttime, 1600000000);
  EXPECT_EQ(upid.worker_id, "-");
  for (std::string_view bad : {
           "UPID:n:0000000A:00000001:00000000:5F5E1000:t::u@r",        // no colon at the end
           "upid:n:0000000A:00000001:00000000:5F5E1000:t::u@r:",       //
           "UPID:n-:0000000A:00000001:00000000:5F5E1000:t::u@r:",      //
           "UPID:n:000000A:00000001:00000000:5F5E1000:t::u@r:",        // 7 digits
           "UPID:n:FFFFFFFF:00000001:00000000:5F5E1000:t::u@r:",       // no process
           "UPID:n:0000000A:00000001:00000000:5F5E1000:t:\\x2:u@r:",   //
           "UPID:n:0000000A:00000001:00000000:5F5E1000:t:\\xGG:u@r:",  //
           "UPID:n:0000000A:00000001:00000000:5F5E1000:t:\\xff:u@r:",  // not UTF-8
           "UPID:n:0000000A:00000001:00000000:5F5E1000:../t::u@r:",    // would leave the directory of logs
       })
    EXPECT_THROW(Upid::parse(bad), Error) << bad;
}

}  // namespace
}  // namespace identity

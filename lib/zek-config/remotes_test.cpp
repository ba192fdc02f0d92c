/*
 * Checks that remotes and their tokens, kept in two files, stay in step. The fixture turns copies
 * of the two global file descriptions towards a temporary directory, and save() replaces the whole
 * list there. One test compares the exact text of both files; the other halts a writing process at
 * changing moments and looks up every remote's secret.
 */
#include "zek-config/remotes.hpp"

#include <deque>
#include <gtest/gtest.h>

#include "sys/read.hpp"
#include "sys/testing.hpp"

namespace zek_config {
namespace {

class RemotesTest : public testing::Test {
 protected:
  RemotesTest() {
    file_.path = keep("remotes.cfg");
    shadow_.path = keep("remotes.shadow");
    file_.lock_path = shadow_.lock_path = keep(".lock");
    file_.preset = shadow_.preset = file_.lock_preset =
        shadow_.lock_preset = [] { return sys::CreateOptions{.mode = 0600}; };
  }

  // A deque doesn't move its elements when it grows, so the pointers kept by file_ and shadow_
  // stay valid. A vector would break them.
  const char* keep(const char* name) { return paths_.emplace_back(directory_ / name).c_str(); }
  static Remote remote(const std::string& id, const std::string& token) {
    return {RemoteType::vxq, id, {{{"192.0.2.1:8006", {}}}}, identity::Authid::parse("root@pam!console"), token, {}};
  }
  void save(const std::vector<Remote>& remotes) {
    Remotes data;
    for (const Remote& one : remotes) data.insert(one.id, one);
    edit_remotes_config({}, [&](Remotes& all) { all = data; }, file_, shadow_);
  }

  const sys::TemporaryDirectory directory_;
  std::deque<std::string> paths_;
  RemotesFile file_ = remotes_file;
  ShadowFile shadow_ = shadow_file;
};

TEST_F(RemotesTest, KeepTheirSecretsApart) {
  save({remote("aa", "one"), remote("bb", "two")});
  EXPECT_EQ(sys::read_file(file_.path),
            "vxq: aa\n\tauthid root@pam!console\n\tnodes 192.0.2.1:8006\n\ttoken -\n\n"
            "vxq: bb\n\tauthid root@pam!console\n\tnodes 192.0.2.1:8006\n\ttoken -\n");
  EXPECT_EQ(remote_token(remote("bb", "-"), shadow_), "two");
  EXPECT_EQ(remote_token(remote("bb", "inline"), shadow_), "inline");
  // A dash keeps the secret that is stored already: bb still has "two", while aa, no longer
  // listed, loses its entry.
  save({remote("bb", "-"), remote("cc", "three")});
  EXPECT_EQ(sys::read_file(shadow_.path), "vxq: bb\n\ttoken two\n\nvxq: cc\n\ttoken three\n");
  EXPECT_THROW(remote_token(remote("aa", "-"), shadow_), Error);
}

// At any moment every configured remote has its secret, and the one that goes with its user.
TEST_F(RemotesTest, HaveTheirSecretsWheneverAWriterStops) {
  auto other_user = remote("bb", "other");
  other_user.authid = identity::Authid::parse("other@pam!console");
  save({other_user});
  const pid_t writer = sys::start_process([&] {
    while (true) {
      save({remote("aa", "a"), remote("bb", "b")});
      save({other_user});
    }
  });
  // Pauses of 0 to 49 microseconds let the stop fall at different points of the two saves.
  for (int round = 0; round < 1000; ++round) {
    std::this_thread::sleep_for(std::chrono::microseconds(round % 50));
    kill(writer, SIGSTOP);
    // WUNTRACED makes the call return once the writer has stopped; without it the wait would be
    // for its end.
    waitpid(writer, nullptr, WUNTRACED);
    for (const auto& [id, one] : file_.read().value)
      EXPECT_EQ(remote_token(one, shadow_), one.authid == other_user.authid ? "other" : id.substr(1));
    kill(writer, SIGCONT);
  }
  sys::kill_process_after({}, writer);
}

}  // namespace
}  // namespace zek_config

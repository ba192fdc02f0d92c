#include "client/health.hpp"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace client {
namespace {

struct OwnHealth : Health {
  OwnHealth() : Health("west") {}
  std::set<std::string> unreachable() override { return {}; }
  void set_reachable(const std::string&, const std::optional<std::string>&) override {}
};

// Which of these questions others wait for only a moment, after one has failed, or was answered, so late. Meanwhile the
// remote has answered something else.
std::string asked_in_vain(std::chrono::milliseconds time, std::exception_ptr error) {
  OwnHealth health;
  health.note_answer("a");
  health.note("/api2/extjs/nodes/a/qemu/100/status/current?x=1", Clock::now() - time, error);
  std::string found;
  for (std::string question : {"nodes", "nodes/a/status", "nodes/a/qemu/100/config"})
    if (health.in_vain(question)) found += question + " ";
  return found;
}

TEST(Health, KnowsWhatIsAskedInVain) {
  const auto error = [](auto failure) { return std::make_exception_ptr(failure); };
  const auto off = error(ClientError::api(595, "no route to host"));
  EXPECT_EQ(asked_in_vain(2s, error(ClientError::api(500, "no"))), "");
  EXPECT_EQ(asked_in_vain(2s, off), "nodes/a/status nodes/a/qemu/100/config ");
  EXPECT_EQ(asked_in_vain(0s, off), "");
  EXPECT_EQ(asked_in_vain(2s, error(ClientError(ClientError::TimedOut, ""))), "nodes/a/qemu/100/config ");
  EXPECT_EQ(asked_in_vain(10100ms, nullptr), "nodes/a/qemu/100/config ");
}

}  // namespace
}  // namespace client

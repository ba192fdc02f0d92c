#include "zek-api-types/enumerations.hpp"

#include <gtest/gtest.h>

namespace zek {
namespace {

TEST(TaskStates, FollowFromTheStatus) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"OK", "ok"},    {"ok", "error"},        {"WARNINGS: 3", "warning"},  {"WARNINGS:3", "error"},
      {"", "unknown"}, {"unknown", "unknown"}, {"command failed", "error"},
  };
  for (auto [status, expected] : cases) EXPECT_EQ(schema::name_of(task_state_type_from_status(status)), expected);
}

}  // namespace
}  // namespace zek

#include "vxq-api-types/cluster.hpp"

#include <gtest/gtest.h>

namespace vxq {
namespace {

TEST(ClusterResource, StaysReadableWhenTheClusterLearnsNewWords) {
  const std::string text = R"({"content":"images,holograms","host-arch":"riscv64","id":"x/1","type":"future"})";
  const auto resource = schema::read_json<ClusterResource>(text);
  EXPECT_TRUE(resource.content->front() == "images");
  EXPECT_EQ(schema::write_json(resource), text);
}

}  // namespace
}  // namespace vxq

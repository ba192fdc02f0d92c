/*
 * Reads JSON into API types and compares what is written back, so that unknown words, positional
 * input and error texts keep working.
 */
#include "vxq-api-types/cluster.hpp"

#include <gtest/gtest.h>

#include "text/testing.hpp"
#include "vxq-api-types/storage.hpp"

namespace vxq {
namespace {

TEST(ClusterResource, StaysReadableWhenTheClusterLearnsNewWords) {
  const std::string text = R"({"content":"images,holograms","host-arch":"riscv64","id":"x/1","type":"future"})";
  const auto resource = schema::read_json<ClusterResource>(text);
  EXPECT_TRUE(resource.content->front() == "images");
  EXPECT_EQ(schema::write_json(resource), text);
}

TEST(StorageInfo, HasTheOrderOfItsNames) {
  // The array fills fields by position; nulls are left out on writing, and 1 and 0 become true and
  // false.
  const auto storage = schema::read_json<StorageInfo>(R"([1,null,"iso",null,null,null,0,"local",9,"dir"])", true);
  EXPECT_EQ(schema::write_json(storage),
            R"({"active":true,"content":"iso","shared":false,"storage":"local","total":9,"type":"dir"})");
  // Column 17 is the closing brace, where the field is found missing.
  EXPECT_EQ(outcome([] { schema::read_json<StorageInfo>(R"({"content":"iso"})", true); }),
            "missing field `storage` near `content` at line 1 column 17");
}

}  // namespace
}  // namespace vxq

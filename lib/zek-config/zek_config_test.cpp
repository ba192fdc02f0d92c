/*
 * Tests the node's settings, the counters shared between processes, and prepared installation
 * configs. A node update takes the way of a request, from JSON through the schema check and
 * conversion into an edit of the file, whose text is then compared. The counters are raised by
 * several processes at once, and the prepared configs are written and parsed again with random
 * text in them.
 */
#include <fstream>
#include <gmock/gmock.h>
#include <random>

#include "schema/update.hpp"
#include "schema/verify.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "text/testing.hpp"
#include "zek-config/auto_install.hpp"
#include "zek-config/config_version_cache.hpp"
#include "zek-config/node_config.hpp"

using namespace schema;

// The changes lie beside node and digest, not in an object of their own, so default-lang stands at
// the top level of the JSON.
struct UpdateNode {
  std::string node;
  std::optional<std::string> digest;
  Update<zek_config::NodeConfig> changes;

  static constexpr auto fields() {
    return Fields{field<&UpdateNode::node>(zek::kNode), field<&UpdateNode::digest>(kDigest),
                  update<&UpdateNode::changes>()};
  }
};
namespace zek_config {
namespace {

class InDirectory : public testing::Test {
 protected:
  // On Linux this directory is in memory, so the many writes don't wait for a disk.
  const sys::TemporaryDirectory directory_{"/dev/shm"};
};
using NodeConfigFile = InDirectory;
using ConfigVersions = InDirectory;

TEST_F(NodeConfigFile, TakesUpdates) {
  std::string path = directory_ / "node.cfg", lock_path = directory_ / ".node.lck";
  auto preset = [] { return sys::CreateOptions{}; };
  config::ConfigFile<NodeConfig> file{path.c_str(), lock_path.c_str(), node_config.codec, preset, preset};
  // Gives the file's text after the update, or the message of the error that refused it, so both
  // can be compared as strings.
  auto update = [&](std::string_view json) {
    return outcome([&] {
      JsonValue parameters = json::parse(json);
      schema::verify_json_object(schema::describe<UpdateNode>::record.schema, parameters);
      auto change = schema::from_value<UpdateNode>(parameters);
      file.edit(change.digest, [&](NodeConfig& config) { change.changes.apply(config); });
      return sys::read_file_if_exists(path).value();
    });
  };
  // The later of two values for one key counts, which is why the port is 3128. The first edit
  // writes the file anew, without the comment and the duplicate.
  std::ofstream(path) << "# by hand\nhttp-proxy: proxy\nhttp-proxy: http://proxy:3128\n";
  EXPECT_EQ(file.read().value.http_proxy()->port, 3128);
  EXPECT_EQ(update(R"({"node":"localhost","default-lang":"kr","ciphers-tls-1.2":"HIGH:!aNULL"})"),
            "ciphers-tls-1.2: HIGH:!aNULL\ndefault-lang: kr\nhttp-proxy: http://proxy:3128\n");
  // One update may delete some settings and set others; the deleted ones go by their names in the
  // file.
  EXPECT_EQ(update(R"({"node":"localhost","delete":["http-proxy","ciphers-tls-1.2"],"email-from":"root@x"})"),
            "default-lang: kr\nemail-from: root@x\n");
  EXPECT_THAT(update(R"({"node":"localhost","default-lang":"ko"})"),
              testing::StartsWith("parameter verification failed - 'default-lang': value 'ko' is not defined in the "
                                  "enumeration. Expected one of `ar`, `ca`, "));
  EXPECT_EQ(update(R"({"node":"localhost","ciphers-tls-1.3":"NO_SUCH_SUITE"})"),
            "error:0A0000B9:SSL routines::no cipher match");
  // Deleting the last settings leaves an empty file, not a missing one, for which value() would
  // fail.
  EXPECT_EQ(update(R"({"node":"localhost","delete":["default-lang","email-from"]})"), "");
}

TEST_F(ConfigVersions, AreSharedByAllProcesses) {
  constexpr int kProcesses = 4, kSteps = 10'000;
  std::vector<pid_t> children;
  for (int process = 0; process < kProcesses; ++process)
    children.push_back(sys::start_process([&] {  // all find no file and race to create it
      // Neither a nor a/b exists at first, so making the directories is part of the race too.
      ConfigVersionCache cache(directory_ / "a/b");
      for (int i = 0; i < kSteps; ++i) cache.increase_remote_mapping_generation();
    }));
  for (pid_t child : children) EXPECT_EQ(sys::wait_for_process(child), 0);
  ConfigVersionCache cache(directory_ / "a/b");
  // 4 processes with 10,000 steps each make 40,000; a lost step would show as a smaller sum. The
  // call after it returns the new value, 40,001, not the one before.
  EXPECT_EQ(cache.remote_mapping_generation(), kProcesses * kSteps);
  EXPECT_EQ(cache.increase_remote_mapping_generation(), kProcesses * kSteps + 1);
}

TEST_F(ConfigVersions, AreRefusedWhenDamaged) {
  // An empty file, a long one of wrong bytes and one of only eight bytes must each be refused by
  // the constructor.
  for (std::string content : {std::string(), std::string(4096, 'x'), std::string("\x19\xC6\xA8\xE6\x9A\x84\x8F\x83")}) {
    std::ofstream(directory_ / "config-versions") << content;
    EXPECT_THROW(ConfigVersionCache{directory_}, Error);
  }
  // Nobody can create files in /proc, not even root, so this fails whoever runs the test.
  EXPECT_THROW(ConfigVersionCache("/proc"), Error);
}

// Whatever operators give comes back as it was, or is refused before it gets into the file.
TEST(PreparedConfigs, ReadBackAsTheyWere) {
  // Mostly letters that may mean something in the file's syntax: separators, quotes, brackets, the
  // backslash and the line break.
  constexpr std::string_view kLetters = "aB7,=\"\\/*[]{}:\n";
  // The seed is fixed and the generator's sequence is laid down by the standard, so a failure can
  // be repeated.
  std::minstd_rand random(1);
  auto text = [&] {
    std::string made;
    for (std::size_t size = random() % 5; size > 0; --size) made += kLetters[random() % kLetters.size()];
    return made;
  };
  int written = 0;
  for (int i = 0; i < 2000; ++i) {
    installer::StoredConfig config;
    config.id = "id" + text();
    config.country = "at";
    config.fqdn = text();
    config.mailto = "me" + text();
    config.target_filter = {{"/a/b", text()}, {"/c", text()}};
    config.netdev_filter = {{"A", text()}};
    config.template_counters = {{"n", -5}};
    // The alternative is chosen by its index, so this depends on the order of types in the
    // variant.
    config.filesystem.emplace<3>().hdsize = 2.5;
    PreparedConfigs configs;
    configs.insert(config.id, config);
    try {
      const std::string file = prepared_configs_file.codec.write("prepared.cfg", configs);
      const PreparedConfigs found = prepared_configs_file.codec.parse("prepared.cfg", file);
      ASSERT_EQ(found.size(), 1) << file;
      EXPECT_EQ(found.begin()->id, config.id);
      EXPECT_EQ(write_json(found.begin()->record), write_json(config)) << file;
      ++written;
    } catch (const Error&) {
    }
  }
  // Without this the test would also pass if every config were refused.
  EXPECT_GT(written, 50);
}

}  // namespace
}  // namespace zek_config

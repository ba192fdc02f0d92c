/*
 * Checks how answers and configuration texts are read, which errors refuse them and what they look
 * like when written again. pass_on makes the round trip from JSON to a struct and back, and turns
 * an Error into its message, so one string comparison covers both outcomes. The remaining tests
 * call the parsers for stream records, namespaces and backend texts directly, mainly at the edges
 * of their limits.
 */
#include <gtest/gtest.h>

#include "dqz-api-types/datastore.hpp"
#include "dqz-api-types/node.hpp"
#include "dqz-api-types/snapshot.hpp"
#include "dqz-api-types/tasks.hpp"

namespace dqz {
namespace {

// What a server's answer becomes in ours, or the error that refuses it.
template <class T>
std::string pass_on(std::string_view json) {
  try {
    return schema::write_json(schema::read_json<T>(json));
  } catch (const Error& error) {
    // Cuts off the position in the JSON text, so the expected messages need no line numbers.
    // Without such a suffix, find gives npos and substr keeps the whole message.
    return error.message().substr(0, error.message().find(" at line "));
  }
}

TEST(Records, AreReadStrictlyAndPassedOn) {
  // The unknown member `ty` is dropped, the null worker_id is kept, and the keys come out in
  // alphabetical order.
  EXPECT_EQ(pass_on<TaskListItem>(R"({"upid":"U","node":"n","pid":1,"pstart":2,"starttime":3,"worker_type":"gc",)"
                                  R"("worker_id":null,"user":"root@pam","ty":7})"),
            R"({"node":"n","pid":1,"pstart":2,"starttime":3,"upid":"U","user":"root@pam","worker_id":null,)"
            R"("worker_type":"gc"})");
  // A record may also come as an array, its values matched to fields by position. The third value
  // belongs to pid, and a number in quotes is refused.
  EXPECT_EQ(pass_on<TaskListItem>(R"(["U","n","1",2,3,"gc",null,"root@pam",null,null])"),
            "invalid type: string \"1\", expected i64");
  EXPECT_EQ(pass_on<TaskStatus>(R"([null,null,"n",1,-2,3,"gone","gc","U","root@pam"])"),
            "unknown variant `gone`, expected `running` or `stopped`");
  // `EFI` differs from the listed `efi` in case, yet an open enumeration keeps it; the status
  // `gone` above belongs to a closed one.
  EXPECT_EQ(pass_on<BootModeInformation>(R"({"mode":"EFI","secureboot":true})"), R"({"mode":"EFI","secureboot":true})");
  EXPECT_EQ(pass_on<DataStoreStatusListItem>(R"({"store":"s","history":[1,null,2.5]})"),
            R"({"backend-type":"filesystem","history":[1.0,null,2.5],"mount-status":"nonremovable","store":"s"})");
  EXPECT_EQ(pass_on<DataStoreConfig>(R"({"name":"s","path":"/s","keep-last":0,"notification-mode":"pigeon"})"),
            R"({"keep-last":0,"name":"s","notification-mode":"pigeon","path":"/s"})");
  // The bound of 180 is itself allowed, whereas 90.5 lies above the maximum latitude of 90 and
  // makes the whole configuration fail.
  EXPECT_EQ(schema::read_json<NodeConfig>(R"({"location":"latitude=48.5,longitude=180"})").location->latitude, 48.5);
  EXPECT_EQ(pass_on<NodeConfig>(R"({"location":"latitude=90.5,longitude=1"})").substr(0, 25),
            "schema validation failed:");
}

TEST(Snapshots, ComeAsRecordsOfAStream) {
  // The file is given by position as name, crypt mode and size. Its null crypt mode is left out
  // when the record is written again.
  const std::string backup = R"({"backup-type":"vm","backup-id":"100","backup-time":5,"files":[["a.blob",null,9]],)"
                             R"("fingerprint":")" +
                             std::string(64, 'A') + R"("})";
  const auto read = std::get<SnapshotListItem>(parse_snapshot_stream_record(R"({"data":)" + backup + "}\n"));
  EXPECT_EQ(read.fingerprint->to_string().substr(0, 6), "aa:aa:");
  EXPECT_EQ(schema::to_value(read)["files"], json::parse(R"([{"filename":"a.blob","size":9}])"));
  // An `error` member is a result to return and not an exception, even when its value is null.
  EXPECT_EQ(std::get<JsonValue>(parse_snapshot_stream_record(R"({"error":null})")), JsonValue());
  // In turn: no object, no member, a wrong type for `data`, an unknown name, and a second member.
  for (std::string bad : {R"("data")", "{}", R"({"data":1})", R"({"other":1})", R"({"error":1,"error":2})"})
    EXPECT_THROW(parse_snapshot_stream_record(bad), Error) << bad;

  EXPECT_EQ(pass_on<KeyFingerprint>('"' + std::string(62, 'a') + '"'), "fingerprint too short");
  // The position is counted without colons: `a:aaag` becomes `aaaag`, where `g` has index 4. With
  // the 59 further digits the length is 64, so the length check passes first.
  EXPECT_EQ(pass_on<KeyFingerprint>(R"("a:aaag)" + std::string(59, 'a') + '"'), "Invalid character 'g' at position 4");
}

TEST(Namespaces, HaveSevenComponentsAtMost) {
  EXPECT_EQ(NamespacePath::parse("").depth(), 0u);
  EXPECT_EQ(NamespacePath::parse("a/b/c/d/e/f/g").to_string(), "a/b/c/d/e/f/g");
  // 100 + 1 + 155 = 256 is the longest path allowed. The single component of 256 below fails,
  // because push also counts a slash for the first one.
  EXPECT_EQ(NamespacePath::parse(std::string(100, 'a') + "/" + std::string(155, 'b')).to_string().size(), 256u);
  for (std::string bad : {"a/b/c/d/e/f/g/h", "a//b", "/a", "a/", "a/-b", "a b"})
    EXPECT_EQ(pass_on<NamespacePath>('"' + bad + '"'),
              "invalid value: string \"" + bad + "\", expected valid backup namespace");
  EXPECT_THROW(NamespacePath::parse(std::string(256, 'a')), Error);
}

TEST(Datastores, SayWhatIsBehindThem) {
  EXPECT_EQ(parse_datastore_backend_config("s3,client=abc,bucket=my-bucket").type.view(), "s3");
  EXPECT_EQ(parse_datastore_backend_config("type=filesystem").type.view(), "filesystem");
  for (auto [text, message] : std::initializer_list<std::pair<const char*, const char*>>{
           {"s3,bucket=my-bucket", "missing option client, required for backend type s3"},
           {"max-cache-size=5MiB", "additional option max-cache-size, not allowed for backend type filesystem"},
           {"tape", "unknown backend type: tape"},
       })
    try {
      parse_datastore_backend_config(text);
      // Reached only if nothing was thrown; without it, a text accepted by mistake would go
      // unnoticed.
      ADD_FAILURE() << text;
    } catch (const Error& error) {
      EXPECT_EQ(error.message(), message);
    }
  // Refused in turn for its length, the dot, the prefix, the suffix and the leading hyphen.
  for (std::string bucket : {"ab", "a.b", "xn--abc", "abc--ol-s3", "-abc"})
    EXPECT_THROW(parse_datastore_backend_config("s3,client=abc,bucket=" + bucket), Error) << bucket;
}

}  // namespace
}  // namespace dqz

#include "client/answer.hpp"

#include <gmock/gmock.h>

#include "client/call.hpp"
#include "client/client_error.hpp"
#include "text/testing.hpp"

using namespace schema;

namespace client {

struct Guest {
  std::uint32_t vmid = 0;
  std::optional<std::string> name;

  static constexpr RecordOptions options{.description = "A guest."};
  static constexpr auto fields() { return Fields{field<&Guest::vmid>("The guest."), field<&Guest::name>("Its name.")}; }
};

namespace {

using testing::StartsWith;

// The data as JSON text, or the error.
template <class T>
std::string decode(std::string body, std::optional<std::string> type = "application/json") {
  try {
    const auto decoded = decode_api_response<T>({.content_type = std::move(type), .body = std::move(body)});
    std::string text = schema::write_json(decoded.data);
    for (const auto& [name, value] : decoded.attributes) text += fmt::format(" {}={}", name, json::to_text(value));
    return text;
  } catch (const ClientError& error) {
    return error.message();
  }
}

std::string decode_empty(std::string body) {
  try {
    decode_empty_api_response({.body = std::move(body)});
    return "done";
  } catch (const ClientError& error) {
    return error.message();
  }
}

TEST(Answer, GivesTheDataOrSaysWhyNot) {
  const std::string bad = "api returned unexpected data - ";
  EXPECT_EQ(decode<Guest>(R"({"data":{"vmid":"7","x":[]},"success":"Yes","total":5} )"), R"({"vmid":7} total=5)");
  EXPECT_EQ(decode<std::vector<Guest>>(R"({"d\u0061ta":[{"vmid":7,"name":"a"}],"success":1})"),
            R"([{"name":"a","vmid":7}])");
  EXPECT_EQ(decode<std::uint32_t>(R"({"data":"100","success":1})", "application/json;charset=UTF-8"), "100");

  EXPECT_EQ(decode<std::vector<Guest>>(R"({"success":1,"data":null})"), bad + "api returned no data");
  EXPECT_EQ(decode<Guest>(R"({"success":1})"), bad + "api returned no data");
  EXPECT_EQ(decode<JsonValue>(R"({"success":1})"), "null");
  EXPECT_EQ(decode<std::optional<std::string>>(R"({"success":1})"), "null");

  EXPECT_EQ(decode<Guest>("{}", std::nullopt), bad + "expected json body, but no Content-Type was sent");
  EXPECT_EQ(decode<Guest>("{}", "Application/json;x"), bad + "expected json body, got Application/json");
  for (const char* unreadable :
       {"", "[]", R"({"data":{"vmid":7},"success":1}x)", R"({"data":5,"success":1})", R"({"success":1,"success":1})"})
    EXPECT_EQ(decode<Guest>(unreadable), bad + "failed to parse api response") << unreadable;
  EXPECT_EQ(decode<bool>(R"({"data":1,"success":1})"), bad + "failed to parse api response");

  EXPECT_EQ(decode<Guest>("{}"), "api error (status = 400: no message provided)");
  EXPECT_EQ(decode<Guest>(R"({"success":0,"status":"503","message":"busy","errors":{"vmid":"invalid"}})"),
            "api error (status = 503: busy\nvmid: invalid)");
  for (const char* data : {"5", "{}", "[[],{}]", R"({"vmid":{"a":1},"x":2})", "\"a\\n\""})
    EXPECT_EQ(decode<Guest>(fmt::format(R"({{"data":{},"success":0,"message":"locked","errors":{{"a":[1]}}}})", data)),
              "api error (status = 400: locked\na: [1])")
        << data;
  EXPECT_EQ(decode<Guest>(R"({"status":1000,"message":""})"), "api error (status = 400: )");
}

TEST(Answer, MayTakeOnlySoMuchMemory) {
  std::string list = "[{}";
  for (int i = 0; i < 100'000; ++i) list += ",{}";
  const auto read = [&](auto value, std::string_view member) {
    const CollectedResponse answer{.content_type = "application/json",
                                   .body = fmt::format(R"({{"success":1,"{}":{}]}})", member, list)};
    answer.memory->use(255 << 20);
    return outcome([&] { detail::decode(answer, detail::target_of(value)); });
  };
  const std::string refused = "api returned unexpected data - failed to parse api response";
  EXPECT_EQ(read(JsonValue(), "data"), refused);
  EXPECT_EQ(read(std::vector<std::map<std::string, std::string>>(), "data"), refused);
  EXPECT_EQ(read(DecodedApiResponse<JsonValue>(), "total"), refused);
  EXPECT_EQ(read(JsonValue(), "total"), "no error");  // nobody asked for it
}

TEST(AnswerMemory, IsTakenFromTheLargest) {
  AnswerMemory small, large, largest;
  large.use(200 << 20);
  largest.use(240 << 20);
  small.use(100 << 20);
  EXPECT_THROW(largest.use(1 << 20), ClientError);
  large.use(40 << 20);
  EXPECT_THROW(large.use(20 << 20), Error);  // more than any answer may take
}

TEST(Answer, HoldsWholeNumbersHoweverTheyAreWritten) {
  const auto number = [](auto type, std::string text) {
    return decode<decltype(type)>(fmt::format(R"({{"success":1,"data":{}}})", text));
  };
  const std::string bad = "api returned unexpected data - failed to parse api response";
  for (const char* text : {"5", "5.0", "0.5e1", "\"5.0\""}) {
    EXPECT_EQ(number(std::uint32_t(), text), "5") << text;
    EXPECT_EQ(number(std::int64_t(), text), "5") << text;
  }
  EXPECT_EQ(number(std::int64_t(), "-1e+12"), "-1000000000000");
  EXPECT_EQ(number(std::int64_t(), "9223372036854775808"), "9223372036854775807");
  EXPECT_EQ(number(std::uint64_t(), "1e+30"), "18446744073709551615");
  for (const char* text : {"5.5", "4294967296", "1e+12", "-1"}) EXPECT_EQ(number(std::uint32_t(), text), bad) << text;
}

TEST(Answer, MayBeNothing) {
  EXPECT_EQ(decode_empty(R"({"data":null,"success":1})"), "done");
  EXPECT_EQ(decode_empty(R"({"data":"more than was asked for","success":1})"), "done");
  EXPECT_EQ(decode_empty(R"({"data":"","success":0,"message":"disk full"})"), "api error (status = 400: disk full)");
  EXPECT_EQ(decode_empty("{}"), "api error (status = 400: no message provided)");
  EXPECT_EQ(decode_empty("<html>"), "api returned unexpected data - unexpected api response");
}

// Answers every call with what was asked, as the data.
class Echo : public ApiRequester {
 public:
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override {
    const std::string seen = method + " " + path + " " + body.value_or("-");
    co_return CollectedResponse{.content_type = "application/json",
                                .body = fmt::format(R"({{"success":1,"data":{}}})", json::quoted(seen))};
  }
};

struct Cluster;
template <class Signature>
using Row = Call<Cluster, Signature>;

constexpr Row<std::string(std::string, std::uint32_t, Guest)> start{"POST nodes/{node}/qemu/{vmid}/status/start"};
constexpr Row<std::string(std::string, std::nullptr_t)> mark{"POST osd/{osd}/in"};
constexpr Row<std::string()> open_shell{"POST shell"};
constexpr Row<std::string(std::vector<std::string>, std::optional<std::int64_t>, std::optional<bool>)> list{
    "GET tasks?type-filter={types}&since={since}&errors={errors}"};
constexpr Row<std::string(std::string, Guest)> find{"DELETE nodes/{node}/guests"};

TEST(Calls, PutTheirArgumentsWhereTheyBelong) {
  const Client<Cluster> cluster(std::make_shared<Echo>());
  EXPECT_EQ(async::run(cluster(start, "../a_b", 7, {.vmid = 7})),
            R"(POST /api2/extjs/nodes/%2E%2E%2Fa%5Fb/qemu/7/status/start {"vmid":7})");
  EXPECT_EQ(async::run(cluster(mark, "5", nullptr)), "POST /api2/extjs/osd/5/in null");
  EXPECT_EQ(async::run(cluster(open_shell)), "POST /api2/extjs/shell -");
  EXPECT_EQ(async::run(cluster(list, {"a&b", "c"}, -5, false)),
            "GET /api2/extjs/tasks?type%2Dfilter=a%26b%00c&since=%2D5&errors=0 -");
  EXPECT_EQ(async::run(cluster(list, {}, {}, {})), "GET /api2/extjs/tasks?type%2Dfilter= -");
  EXPECT_EQ(async::run(cluster(find, "a", {.vmid = 7, .name = "ü"})),
            "DELETE /api2/extjs/nodes/a/guests?name=%C3%BC&vmid=7 -");
}

TEST(Calls, AreHandedOnWithArgumentsByTheirNames) {
  const Client<Cluster> cluster(std::make_shared<Echo>());
  EXPECT_EQ(async::run(cluster.hand_on(list, {{"errors", true}, {"types", {"a"}}, {"remote", "east"}}, {})),
            "GET /api2/extjs/tasks?type%2Dfilter=a&errors=1 -");
  EXPECT_EQ(async::run(cluster.hand_on(find, {{"node", "a"}, {"remote", "east"}}, JsonValue{{"vmid", 7}})),
            "DELETE /api2/extjs/nodes/a/guests?vmid=7 -");
  for (const JsonValue& places : {JsonValue{{"nod", "a"}}, JsonValue{{"node", nullptr}}, JsonValue{{"node", ""}}})
    EXPECT_EQ(outcome([&] { async::run(cluster.hand_on(find, places, {})); }),
              "a request to a remote lacks its 'node'");
}

}  // namespace
}  // namespace client

/*
 * Runs the fetch of a cluster's locations against a client that answers from a table of paths. The
 * node list is the same in each case, while the options of the cluster and the configuration of
 * its nodes vary, and the result is compared as JSON.
 */
#include "server/remotes/location_cache.hpp"

#include <gtest/gtest.h>

#include "client/client_error.hpp"

namespace {

// Answers from a table; what isn't in it fails.
class Answers : public client::ApiRequester {
 public:
  explicit Answers(std::map<std::string, std::string> data) : data_(std::move(data)) {}

  // The key is the path with its query, and the method plays no part. The text from the table is
  // put into the body as it is, so it has to be JSON.
  Async<client::CollectedResponse> call(std::string, std::string path, std::optional<std::string>) override {
    const auto found = data_.find(path);
    if (found == data_.end()) throw client::ClientError(client::ClientError::Connect, "no route to host");
    co_return client::CollectedResponse{.content_type = "application/json",
                                        .body = R"({"success":1,"data":)" + found->second + "}"};
  }

 private:
  std::map<std::string, std::string> data_;
};

std::string locations(std::map<std::string, std::string> data) {
  data["/api2/extjs/nodes"] = R"([{"node":"a","status":"online"},{"node":"b","status":"offline"}])";
  const vxq::VxqClient cluster(std::make_shared<Answers>(std::move(data)));
  auto found = async::run(server::fetch_node_locations(cluster, {}));
  return found ? schema::write_json(found->node_locations) : "none";
}

TEST(LocationCache, NodesAreWhereTheirClusterIsUnlessTheySayOtherwise) {
  const std::string options = "/api2/extjs/cluster/options", a = "/api2/extjs/nodes/a/config?property=location",
                    b = "/api2/extjs/nodes/b/config?property=location";
  const std::string north = R"({"allowed-tags":[],"location":"latitude=60,longitude=10.5,name=North"})",
                    south = R"({"location":"latitude=-30,longitude=5"})",
                    bad = R"({"allowed-tags":[],"location":"latitude=95"})", none = R"({"allowed-tags":[]})";
  const std::string at_north = R"({"latitude":60.0,"longitude":10.5,"name":"North"})",
                    at_south = R"({"latitude":-30.0,"longitude":5.0})";
  // The call for b fails and nothing was known of it before, so it gets the location of the
  // cluster.
  EXPECT_EQ(locations({{options, north}, {a, south}}), fmt::format(R"({{"a":{},"b":{}}})", at_south, at_north));
  // A latitude of 95 can't be parsed, so there is nothing that a, without a location of its own,
  // could take over.
  EXPECT_EQ(locations({{options, bad}, {a, "{}"}, {b, south}}), fmt::format(R"({{"b":{}}})", at_south));
  EXPECT_EQ(locations({{options, none}, {a, bad}, {b, "{}"}}), "none");
  // The options of the cluster are missing from the table, and that failure isn't tied to one
  // node.
  EXPECT_THROW(locations({{a, south}}), Error);
}

}  // namespace

// The host that the console runs on. Whatever name a path gives it, it is this one.
#include "server/api/nodes/nodes.hpp"

#include "server/api/nodes/host.hpp"
#include "server/api/rrddata.hpp"
#include "sys/host.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct NodeEntry {
  std::string node;

  static constexpr RecordOptions options{.description = "A node."};
  static constexpr auto fields() { return Fields{field<&NodeEntry::node>("The node name.")}; }
};

std::vector<NodeEntry> list_nodes(NoParameters, RpcEnvironment) { return {{sys::nodename()}}; }

}  // namespace

static constexpr auto kBranches = branches({{"apt", &node_apt},
                                            {"certificates", &node_certificates},
                                            {"config", &node_config},
                                            {"dns", &node_dns},
                                            {"journal", &node_journal},
                                            {"network", &node_network},
                                            {"report", &node_report},
                                            {"rrddata", &host_rrddata},
                                            {"sdn", &node_sdn},
                                            {"status", &node_status},
                                            {"syslog", &node_syslog},
                                            {"tasks", &node_tasks},
                                            {"termproxy", &node_termproxy},
                                            {"time", &node_time},
                                            {"vncwebsocket", &node_vncwebsocket}});
static constexpr ApiMethod kList = api_method<list_nodes>({.description = "List Nodes (only for compatibility)"});

constinit const Router nodes{.get = &kList, .match_all = {"node", &index_of<kBranches>}};

}  // namespace api

// What a backup server is asked for through the console.
#include "server/api/remotes/remotes.hpp"

#include "dqz-client/datastores.hpp"
#include "dqz-client/node.hpp"
#include "dqz-client/snapshots.hpp"
#include "logging/log.hpp"
#include "server/api/dqz/dqz.hpp"
#include "server/api/remote_method.hpp"
#include "server/api/returning.hpp"
#include "server/api/rrddata.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct AtDatastore : InRemote {
  std::string datastore;

  static constexpr StringSchema kName{.min_length = 3, .max_length = 32, .format = &identifier_pattern};

  static constexpr auto fields() {
    return Fields{InRemote::fields(), field<&AtDatastore::datastore>("Datastore name.", kName)};
  }
};
struct DatstoreListNamespaces : AtDatastore {
  std::optional<dqz::NamespacePath> parent;
  std::optional<std::uint64_t> max_depth;

  static constexpr RecordOptions options{.description = "List datastore namespace parameters."};
  static constexpr auto fields() {
    return Fields{
        AtDatastore::fields(), field<&DatstoreListNamespaces::parent>(),
        field<&DatstoreListNamespaces::max_depth>("The maximum depth that namespaces should be (recursively) listed.",
                                                  IntegerSchema{.minimum = 0})};
  }
};
struct ListSnapshots : AtDatastore {
  std::optional<dqz::NamespacePath> ns;

  static constexpr auto fields() { return Fields{AtDatastore::fields(), field<&ListSnapshots::ns>()}; }
};

std::vector<InRemote> list_servers(NoParameters, RpcEnvironment) {
  std::vector<InRemote> servers;
  for (auto& remote : zek_config::configured_remotes(zek::RemoteType::dqz)) servers.push_back({std::move(remote.id)});
  return servers;
}

// The server is asked when the first record is.
class Snapshots : public RecordSource {
 public:
  explicit Snapshots(ListSnapshots at) : at_(std::move(at)) {}

  Async<std::optional<Item>> next() override {
    if (!stream_) {
      std::optional<std::string> ns;
      if (at_.ns) ns = at_.ns->to_string();
      stream_ = co_await dqz::list_dqz_snapshots(server::connect_to_backup_server(at_.remote), at_.datastore, ns);
    }
    std::optional<dqz::SnapshotStreamRecord> record;
    try {
      record = co_await stream_->next();
    } catch (const Error& error) {
      logging::error("got an error in a record: {}", chain(error));
      throw;
    }
    if (!record) co_return std::nullopt;
    const std::string json = std::visit([](const auto& value) { return schema::write_json(value); }, *record);
    co_return Item(json, std::holds_alternative<JsonValue>(*record));
  }

  json::Memory* memory() override { return stream_ ? &stream_->memory() : nullptr; }

 private:
  const ListSnapshots at_;
  std::optional<dqz::SnapshotStream> stream_;
};

Async<Records> list_snapshots(ListSnapshots at, RpcEnvironment) {
  co_return std::make_unique<Snapshots>(std::move(at));
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_servers>({.description = "Return the list of DQZ remotes"});
static constexpr ApiMethod kSnapshots =
    returning<std::vector<dqz::SnapshotListItem>>(api_method<list_snapshots>({.access = &kMayAuditDatastore}));

static constexpr auto kDatastoreBranches =
    branches({{"namespaces", &remote_get<"List the namespaces of DQZ remote's datastore.", kMayAuditDatastore,
                                         hand_on<dqz::list_dqz_namespaces, DatstoreListNamespaces>>},
              {"rrddata", &datastore_rrddata},
              {"snapshots", &on_get<kSnapshots>}});

static constexpr Router kDatastores{
    .get = &remote_method<"List the DQZ remote's datastores.", kMayAuditRemote, hand_on<dqz::list_dqz_datastores>>,
    .match_all = {"datastore", &index_of<kDatastoreBranches>}};
static constexpr auto kNodeBranches =
    branches({{"apt", &remote_apt}, {"termproxy", &remote_termproxy}, {"vncwebsocket", &remote_vncwebsocket}});
static constexpr Router kNodes{.match_all = {"node", &index_of<kNodeBranches>}};
static constexpr auto kBranches = branches(
    {{"datastore", &kDatastores},
     {"nodes", &kNodes},
     {"rrddata", &backup_server_rrddata},
     {"status", &remote_get<"Get status for the DQZ remote", kMayAuditRemote, hand_on<dqz::get_dqz_node_status>>},
     {"tasks", &backup_server_tasks}});

constinit const Router backup_servers{.get = &kList, .match_all = {"remote", &index_of<kBranches>}};

}  // namespace api

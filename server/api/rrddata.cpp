/*
 * Answers requests for stored metric history, from the ZEK host itself down to a single guest or
 * datastore. An endpoint pairs a list of metrics with a parameter struct, and the template
 * `get_rrddata` serves them all: the struct's `base()` names the place in the store, the list says
 * which metrics are read there. The structs build on each other by inheritance, adding fields as
 * the path gets longer. Those that derive from `OfRemote` also trigger a fresh collection before
 * the last hour is read. The reading itself runs as a blocking job.
 */
#include "server/api/rrddata.hpp"

#include "server/api/places.hpp"
#include "server/metric_collection/collection.hpp"
#include "server/metric_collection/history.hpp"
#include "server/metric_collection/store.hpp"
#include "vxq-api-types/formats.hpp"

using namespace router;
using namespace schema;
using namespace server::metric_collection;

namespace api {
namespace {

// Metrics shared by several lists below. Where a list needs other wording for the same name, as
// with the uptime of a guest, it spells out the entry in place.
constexpr Metric kCpuCurrent{"cpu-current", "Current CPU utilization"}, kCpuIowait{"cpu-iowait", "Current IO wait"},
    kCpuAvg1{"cpu-avg1", "CPU utilization, averaged over the last minute"},
    kCpuAvg5{"cpu-avg5", "CPU utilization, averaged over the last five minutes"},
    kCpuAvg15{"cpu-avg15", "CPU utilization, averaged over the last fifteen minutes"},
    kCpuMax{"cpu-max", "Max CPU utiliziation (Number of cores)"}, kMemTotal{"mem-total", "Total memory size"},
    kMemUsed{"mem-used", "Currently used memory"}, kSwapTotal{"swap-total", "Total swap size"},
    kSwapUsed{"swap-used", "Currently used swap"}, kNetIn{"net-in", "Inbound network data rate"},
    kNetOut{"net-out", "Outboud network data rate"}, kDiskTotal{"disk-total", "Total disk size"},
    kDiskUsed{"disk-used", "Disk utiliziation"}, kDiskAvailable{"disk-available", "Available disk space"},
    kDiskRead{"disk-read", "Disk read rate"}, kDiskWrite{"disk-write", "Disk write rate"},
    kUptime{"uptime", "Node uptime"};

// The metrics are ordered by name as text, which is why `cpu-avg15` comes before `cpu-avg5`. The
// lists below keep the same order, and all of them include `kTime`.
constexpr Measured kNode("A list of RRD data points for a VXQ node.",
                         "Single point in time with all known data points for a VXQ host.", Names::of_remotes,
                         {kCpuAvg1, kCpuAvg15, kCpuAvg5, kCpuCurrent, kCpuIowait, kCpuMax, kDiskTotal, kDiskUsed,
                          kMemTotal, kMemUsed, kNetIn, kNetOut, kSwapTotal, kSwapUsed, kTime, kUptime});
constexpr Measured kMachine("A list of RRD data points for a QEMU guest.",
                            "Single point in time with all known data points for VMs.", Names::of_remotes,
                            {kCpuCurrent,
                             kCpuMax,
                             kDiskRead,
                             kDiskTotal,
                             kDiskWrite,
                             kMemTotal,
                             kMemUsed,
                             kNetIn,
                             kNetOut,
                             kTime,
                             {"uptime", "Guest uptime"}});
// Has the metrics of `kMachine` plus `disk-used`, with its own wording for that one and for the
// uptime.
constexpr Measured kContainer("A list of RRD data points for an LXC guest.",
                              "Single point in time with all known data points for LXC containers.", Names::of_remotes,
                              {kCpuCurrent,
                               kCpuMax,
                               kDiskRead,
                               kDiskTotal,
                               {"disk-used", "Current disk utiliziation"},
                               kDiskWrite,
                               kMemTotal,
                               kMemUsed,
                               kNetIn,
                               kNetOut,
                               kTime,
                               {"uptime", "Container uptime"}});
constexpr Measured kStorage("A list of RRD data points on a VXQ remote's storage.",
                            "Single point in time with all known data points for a VXQ storage.", Names::of_remotes,
                            {kDiskTotal, kDiskUsed, kTime});
// `disk-available` is rebuilt here from the name and description of the shared metric so that its
// third member can be false; `kDatastore` takes the shared metric unchanged.
constexpr Measured kBackupServer("A list of DQZ node data points.",
                                 "Single point in time with all known data points for a Quorvex DQZ host.",
                                 Names::of_remotes,
                                 {kCpuAvg1,
                                  kCpuAvg15,
                                  kCpuAvg5,
                                  kCpuCurrent,
                                  kCpuIowait,
                                  {kDiskAvailable.name, kDiskAvailable.description, false},
                                  kDiskRead,
                                  kDiskTotal,
                                  kDiskUsed,
                                  kDiskWrite,
                                  kMemTotal,
                                  kMemUsed,
                                  kNetIn,
                                  kNetOut,
                                  kSwapTotal,
                                  kSwapUsed,
                                  kTime});
constexpr Measured kDatastore("A list of DQZ datastore data points.",
                              "Single point in time with all known data points for a Quorvex DQZ datasstore",
                              Names::of_remotes, {kDiskAvailable, kDiskRead, kDiskTotal, kDiskUsed, kDiskWrite, kTime});
// This list and `kHost` use `Names::own`, while the lists above describe values of remotes and use
// `Names::of_remotes`. Here the subject is how long a remote took to answer, not what it reported.
constexpr Measured kRemote("A list remote RRD data points.", "RRD datapoint for a single remote.", Names::own,
                           {{"metric-collection-response-time",
                             "API response time in milliseconds when requesting the metrics from the remote."},
                            kTime});
// The disk entries reuse names such as `disk-read` but describe the root disk, so they are written
// out instead of taken from the shared constants.
constexpr Measured kHost("An array of RRD data points.",
                         "RRD datapoint for statistics about the metric collection loop.", Names::own,
                         {kCpuAvg1,
                          kCpuAvg15,
                          kCpuAvg5,
                          kCpuCurrent,
                          kCpuIowait,
                          {"cpu-pressure-some-avg10", "Average 'some' CPU pressure over the last 10 minutes."},
                          {"disk-io-ticks", "Root disk IO ticks"},
                          {"disk-read", "Root disk read rate"},
                          {"disk-read-iops", "Root disk read IOPS"},
                          {"disk-total", "Total root disk size"},
                          {"disk-used", "Total root disk usage"},
                          {"disk-write", "Root disk write rate"},
                          {"disk-write-iops", "Root disk write IOPS"},
                          {"io-pressure-full-avg10", "Average 'full' IO pressure over the last 10 minutes."},
                          {"io-pressure-some-avg10", "Average 'some' IO pressure over the last 10 minutes."},
                          {"mem-pressure-full-avg10", "Average 'full' memory pressure over the last 10 minutes."},
                          {"mem-pressure-some-avg10", "Average 'some' memory pressure over the last 10 minutes."},
                          kMemTotal,
                          kMemUsed,
                          {"metric-collection-total-time",
                           "Total time in milliseconds needed for full metric collection run."},
                          kNetIn,
                          {"net-out", "Outbound network data rate"},
                          kSwapTotal,
                          {"swap-used", "Current swap usage"},
                          kTime});

// The base of all parameter structs here. Neither field is marked as defaulted and neither member
// has an initial value, so both have to come from the request.
struct Selection {
  RrdTimeframe timeframe;
  RrdMode cf;

  static constexpr auto fields() {
    return Fields{field<&Selection::timeframe>("RRD time frame"), field<&Selection::cf>("RRD consolidation mode")};
  }
};
// The node is checked in `base()`, so a name other than `localhost` fails with a 400 before
// anything is read. The path is fixed and never contains the parameter.
struct OfHost : Selection {
  std::string node;
  std::string base() const {
    if (node != "localhost") throw Error::http(400, "ZEK only supports `localhost` as a `node` parameter");
    return "nodes/localhost";
  }

  static constexpr auto fields() { return Fields{Selection::fields(), field<&OfHost::node>(zek::kNode)}; }
};
// Derives from `Selection` and not from `OfRemote`, although its id is that of a remote. Reading
// the collection statistics therefore never triggers a collection. For the id "alpha" the path is
// "remotes/alpha".
struct OfCollection : Selection {
  std::string id;
  std::string base() const { return "remotes/" + id; }

  static constexpr auto fields() {
    return Fields{Selection::fields(), field<&OfCollection::id>(zek_config::Remote::kId)};
  }
};
// Deriving from this struct has an effect beyond the extra field: `get_rrddata` tests for it and,
// for the hour time frame, first asks the remote for its newest values. It has no `base()`, so
// only structs derived from it can be read.
struct OfRemote : Selection {
  std::string remote;

  static constexpr auto fields() {
    return Fields{Selection::fields(), field<&OfRemote::remote>(zek_config::Remote::kId)};
  }
};
// The schema starts at 1, so the initial 0 is not a valid guest ID. Virtual machines and
// containers share these fields and differ only in their path.
struct OfGuest : OfRemote {
  std::uint32_t vmid = 0;

  static constexpr auto fields() {
    return Fields{OfRemote::fields(), field<&OfGuest::vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1})};
  }
};
// Remote "alpha" with guest 100 gives "vxq/alpha/qemu/100"; the same request for a container gives
// "vxq/alpha/lxc/100".
struct OfMachine : OfGuest {
  std::string base() const { return fmt::format("vxq/{}/qemu/{}", remote, vmid); }
};
struct OfContainer : OfGuest {
  std::string base() const { return fmt::format("vxq/{}/lxc/{}", remote, vmid); }
};
struct OfNode : OfRemote {
  std::string node;
  std::string base() const { return fmt::format("vxq/{}/node/{}", remote, node); }

  static constexpr auto fields() { return Fields{OfRemote::fields(), field<&OfNode::node>(zek::kNode)}; }
};
// Hides the `base()` of `OfNode` instead of extending its path: storage "local" on node "n1" of
// "alpha" is found at "vxq/alpha/storage/n1/local", not below "vxq/alpha/node/n1". Nothing is
// virtual; the right `base()` is picked because `get_rrddata` knows the exact type.
struct OfStorage : OfNode {
  std::string storage;
  std::string base() const { return fmt::format("vxq/{}/storage/{}/{}", remote, node, storage); }

  static constexpr auto fields() {
    return Fields{OfNode::fields(),
                  field<&OfStorage::storage>("Storage ID.", StringSchema{.format = &vxq::storage_id_pattern})};
  }
};
// Adds no field, as the path of the host needs just the remote's name: "dqz/alpha/host". The
// inherited `fields()` is used as it is.
struct OfServer : OfRemote {
  std::string base() const { return fmt::format("dqz/{}/host", remote); }
};
struct OfDatastore : OfRemote {
  std::string datastore;
  std::string base() const { return fmt::format("dqz/{}/datastore/{}", remote, datastore); }

  static constexpr auto fields() {
    return Fields{
        OfRemote::fields(),
        field<&OfDatastore::datastore>("Datastore name.",
                                       StringSchema{.min_length = 3, .max_length = 32, .format = &identifier_pattern})};
  }
};

constexpr std::chrono::seconds kPatience{5};  // with a remote whose newest values are wanted

// Tries to bring the store up to date, but never makes the read depend on it: an `Error` from the
// collection is swallowed, and the caller goes on with the values already stored.
Async<void> collect_first(std::string remote) {
  // With no open store there is nowhere for new values to go, so the remote is not bothered.
  if (!is_store_open()) co_return;
  try {
    co_await async::with_time_limit(kPatience, trigger_metric_collection(std::move(remote)));
  } catch (const Error&) {  // what is stored already will do
  }
}

// The list is a template argument by reference, so it becomes part of the type
// `History<kMeasured>` and thereby of the method's return type. `Of` supplies the parameters and
// the path.
template <const auto& kMeasured, class Of>
Async<History<kMeasured>> get_rrddata(Of of, RpcEnvironment) {
  // The test has to be `constexpr` because `OfHost` and `OfCollection` have no member `remote`,
  // and the line below would not compile for them. Longer time frames skip the collection and read
  // what is stored.
  if constexpr (std::derived_from<Of, OfRemote>)
    if (of.timeframe == RrdTimeframe::hour) co_await collect_first(of.remote);
  // `of` is moved into the job, so this must come after the last use of `of.remote`. `base()` also
  // runs inside the job, and what it throws, such as the 400 of `OfHost`, reaches the client
  // through this await.
  co_return co_await async::blocking(
      [of = std::move(of)] { return read_history<kMeasured>(of.base(), of.timeframe, of.cf); });
}

}  // namespace

// This method and the next name no access check, so they keep the default of `api_method`; the
// methods for values of remotes each name their own.
static constexpr ApiMethod kGetHost =
    api_method<get_rrddata<kHost, OfHost>>({.description = "Read RRD data for this ZEK node."});
static constexpr ApiMethod kGetCollection =
    api_method<get_rrddata<kRemote, OfCollection>>({.description = "Read metric collection RRD data."});
static constexpr ApiMethod kGetNode =
    api_method<get_rrddata<kNode, OfNode>>({.description = "Read node stats", .access = &kMayAuditNode});
static constexpr ApiMethod kGetStorage =
    api_method<get_rrddata<kStorage, OfStorage>>({.description = "Read storage stats", .access = &kMayAuditStorage});
// Machines and containers use the same access check, as both are guests with a remote and a guest
// ID.
static constexpr ApiMethod kGetMachine =
    api_method<get_rrddata<kMachine, OfMachine>>({.description = "Read qemu stats", .access = &kMayAuditGuest});
static constexpr ApiMethod kGetContainer =
    api_method<get_rrddata<kContainer, OfContainer>>({.description = "Read lxc stats", .access = &kMayAuditGuest});
static constexpr ApiMethod kGetServer = api_method<get_rrddata<kBackupServer, OfServer>>(
    {.description = "Read DQZ node stats",
     .access = &kMayAuditRemote,
     .access_description = "The user needs to have at least the `Resource.Audit` privilege on `/resource/{remote}`."});
static constexpr ApiMethod kGetDatastore = api_method<get_rrddata<kDatastore, OfDatastore>>(
    {.description = "Read DQZ datastore stats",
     .access = &kMayAuditDatastore,
     .access_description = "The user needs to have at least the `Resource.Audit` privilege on "
                           "`/resource/{remote}/datastore/{datastore}`."});

// Leaf routers: they answer GET and have no branches. Like the method they point to, each fits one
// parameter struct, so the URL leading to it has to supply the fields of that struct which are
// path segments.
constinit const Router host_rrddata{.get = &kGetHost}, remote_rrddata{.get = &kGetCollection},
    cluster_node_rrddata{.get = &kGetNode}, cluster_storage_rrddata{.get = &kGetStorage},
    machine_rrddata{.get = &kGetMachine}, container_rrddata{.get = &kGetContainer},
    backup_server_rrddata{.get = &kGetServer}, datastore_rrddata{.get = &kGetDatastore};

}  // namespace api

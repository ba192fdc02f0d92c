/*
 * Describes a node's status and settings to the schema library, which reads and writes the structs
 * by these tables. Each table pairs struct members with a description and, where needed, a range
 * or format, and the record built from it is what the library looks up. Small records such as
 * memory, CPU and boot mode are nested in NodeStatus as members. NodeConfig is flat except for its
 * location, a property text that is checked against NodeLocation.
 */
#include "dqz-api-types/node.hpp"

#include "schema/formats.hpp"

using namespace schema;
using namespace dqz;

// Shared by the counters, sizes and uptime below, so a change here affects all of their schemas.
static constexpr IntegerSchema kCount{.minimum = 0};

static constexpr Fields kNodeMemoryCounters{field<&NodeMemoryCounters::total>("Total memory", kCount),
                                            field<&NodeMemoryCounters::used>("Used memory", kCount),
                                            field<&NodeMemoryCounters::free>("Free memory", kCount)};
constinit const RecordOf<NodeMemoryCounters> NodeMemoryCounters::record{kNodeMemoryCounters,
                                                                        {.description = "Node memory usage counters"}};

// Has the same shape as the memory counters but a type of its own, since a record belongs to one
// struct and carries that struct's descriptions.
static constexpr Fields kNodeSwapCounters{field<&NodeSwapCounters::total>("Total swap", kCount),
                                          field<&NodeSwapCounters::used>("Used swap", kCount),
                                          field<&NodeSwapCounters::free>("Free swap", kCount)};
constinit const RecordOf<NodeSwapCounters> NodeSwapCounters::record{kNodeSwapCounters,
                                                                    {.description = "Node swap usage counters"}};

// The third figure is `avail` here and not `free` as in the two records above, so the three types
// cannot stand in for each other.
static constexpr Fields kStorageStatus{field<&StorageStatus::total>("Total space (bytes).", kCount),
                                       field<&StorageStatus::used>("Used space (bytes).", kCount),
                                       field<&StorageStatus::avail>("Available space (bytes).", kCount)};
constinit const RecordOf<StorageStatus> StorageStatus::record{kStorageStatus,
                                                              {.description = "Storage space usage information."}};

static constexpr Fields kKernelVersionInformation{
    field<&KernelVersionInformation::sysname>("The systemname/nodename"),
    field<&KernelVersionInformation::release>("The kernel release number"),
    field<&KernelVersionInformation::version>("The kernel version"),
    field<&KernelVersionInformation::machine>("The machine architecture")};
constinit const RecordOf<KernelVersionInformation> KernelVersionInformation::record{
    kKernelVersionInformation, {.description = "The current kernel version (output of `uname`)"}};

static constexpr Fields kNodeCpuInformation{
    field<&NodeCpuInformation::model>("The CPU model"),
    field<&NodeCpuInformation::sockets>("The number of CPU sockets", kCount),
    field<&NodeCpuInformation::cpus>("The number of CPU cores (incl. threads)", kCount)};
constinit const RecordOf<NodeCpuInformation> NodeCpuInformation::record{kNodeCpuInformation,
                                                                        {.description = "Information about the CPU"}};

// The fingerprint is an ordinary string without a format, so its form is not checked here, unlike
// that of a KeyFingerprint.
static constexpr Fields kNodeInformation{field<&NodeInformation::fingerprint>("The SSL Fingerprint")};
constinit const RecordOf<NodeInformation> NodeInformation::record{
    kNodeInformation, {.description = "Contains general node information such as the fingerprint`"}};

// The mode is an open enumeration, so a word outside its list is passed on as it came, while
// secureboot has to be a boolean.
static constexpr Fields kBootModeInformation{field<&BootModeInformation::mode>("The possible BootModes"),
                                             field<&BootModeInformation::secureboot>("SecureBoot status")};
constinit const RecordOf<BootModeInformation> BootModeInformation::record{kBootModeInformation,
                                                                          {.description = "Holds the Bootmodes"}};

// The kernel appears twice: current_kernel is the structured record and kversion the older single
// text. Members that need no description of their own are grouped with `members`, and the others
// get a `field` each.
static constexpr Fields kNodeStatus{members<&NodeStatus::memory, &NodeStatus::root, &NodeStatus::swap>,
                                    field<&NodeStatus::uptime>("The current uptime of the server.", kCount),
                                    field<&NodeStatus::loadavg>("Load for 1, 5 and 15 minutes."),
                                    field<&NodeStatus::current_kernel>(),
                                    field<&NodeStatus::kversion>("The current kernel version (LEGACY string type)."),
                                    field<&NodeStatus::cpu>("Total CPU usage since last query."),
                                    field<&NodeStatus::wait>("Total IO wait since last query."),
                                    members<&NodeStatus::cpuinfo, &NodeStatus::info, &NodeStatus::boot_info>};
constinit const RecordOf<NodeStatus> NodeStatus::record{kNodeStatus, {.description = "The Node status"}};

// An unset flag is written as null here, whereas unset optionals in records without this call,
// such as DataStoreConfig, are left out.
static constexpr Fields kUpdateAptDatabase{field<&UpdateAptDatabase::notify>().null_when_unset(),
                                           field<&UpdateAptDatabase::quiet>().null_when_unset()};
constinit const RecordOf<UpdateAptDatabase> UpdateAptDatabase::record{kUpdateAptDatabase};

// The bounds belong to the allowed range: longitude 180 is accepted and latitude 90.5 is not. Only
// the name may be missing. These rules take effect while a NodeConfig is read, because its
// location is a property text of this record, for example `latitude=48.5,longitude=180`.
static constexpr Fields kNodeLocation{
    field<&NodeLocation::name>("A location name.", StringSchema{.max_length = 128, .format = &single_line_pattern}),
    field<&NodeLocation::latitude>("The latitude of the nodes location in degrees.",
                                   NumberSchema{.minimum = -90, .maximum = 90}),
    field<&NodeLocation::longitude>("The longitude of the nodes location in degrees.",
                                    NumberSchema{.minimum = -180, .maximum = 180})};
constinit const RecordOf<NodeLocation> NodeLocation::record{kNodeLocation,
                                                            {.description = "Location information about a node."}};

// The two cipher keys contain a dot, which no C++ member name can, so they are named by hand. The
// fields carry no descriptions or ranges; of all the settings, only location has its inner
// structure checked.
static constexpr Fields kNodeConfig{
    members<&NodeConfig::acme, &NodeConfig::acmedomain0, &NodeConfig::acmedomain1, &NodeConfig::acmedomain2,
            &NodeConfig::acmedomain3, &NodeConfig::acmedomain4, &NodeConfig::http_proxy, &NodeConfig::email_from>,
    field<&NodeConfig::ciphers_tls_1_3>().named("ciphers-tls-1.3"),
    field<&NodeConfig::ciphers_tls_1_2>().named("ciphers-tls-1.2"),
    members<&NodeConfig::default_lang, &NodeConfig::description, &NodeConfig::task_log_max_days,
            &NodeConfig::consent_text, &NodeConfig::location>};
constinit const RecordOf<NodeConfig> NodeConfig::record{kNodeConfig};

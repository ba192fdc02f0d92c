#include "dqz-api-types/node.hpp"

#include "schema/formats.hpp"

using namespace schema;
using namespace dqz;

static constexpr IntegerSchema kCount{.minimum = 0};

static constexpr Fields kNodeMemoryCounters{field<&NodeMemoryCounters::total>("total", "Total memory", kCount),
                                            field<&NodeMemoryCounters::used>("used", "Used memory", kCount),
                                            field<&NodeMemoryCounters::free>("free", "Free memory", kCount)};
constinit const RecordOf<NodeMemoryCounters> NodeMemoryCounters::record{
    "NodeMemoryCounters", "Node memory usage counters", kNodeMemoryCounters};

static constexpr Fields kNodeSwapCounters{field<&NodeSwapCounters::total>("total", "Total swap", kCount),
                                          field<&NodeSwapCounters::used>("used", "Used swap", kCount),
                                          field<&NodeSwapCounters::free>("free", "Free swap", kCount)};
constinit const RecordOf<NodeSwapCounters> NodeSwapCounters::record{"NodeSwapCounters", "Node swap usage counters",
                                                                    kNodeSwapCounters};

static constexpr Fields kStorageStatus{field<&StorageStatus::total>("total", "Total space (bytes).", kCount),
                                       field<&StorageStatus::used>("used", "Used space (bytes).", kCount),
                                       field<&StorageStatus::avail>("avail", "Available space (bytes).", kCount)};
constinit const RecordOf<StorageStatus> StorageStatus::record{"StorageStatus", "Storage space usage information.",
                                                              kStorageStatus};

static constexpr Fields kKernelVersionInformation{
    field<&KernelVersionInformation::sysname>("sysname", "The systemname/nodename"),
    field<&KernelVersionInformation::release>("release", "The kernel release number"),
    field<&KernelVersionInformation::version>("version", "The kernel version"),
    field<&KernelVersionInformation::machine>("machine", "The machine architecture")};
constinit const RecordOf<KernelVersionInformation> KernelVersionInformation::record{
    "KernelVersionInformation", "The current kernel version (output of `uname`)", kKernelVersionInformation};

static constexpr Fields kNodeCpuInformation{
    field<&NodeCpuInformation::model>("model", "The CPU model"),
    field<&NodeCpuInformation::sockets>("sockets", "The number of CPU sockets", kCount),
    field<&NodeCpuInformation::cpus>("cpus", "The number of CPU cores (incl. threads)", kCount)};
constinit const RecordOf<NodeCpuInformation> NodeCpuInformation::record{
    "NodeCpuInformation", "Information about the CPU", kNodeCpuInformation};

static constexpr Fields kNodeInformation{field<&NodeInformation::fingerprint>("fingerprint", "The SSL Fingerprint")};
constinit const RecordOf<NodeInformation> NodeInformation::record{
    "NodeInformation", "Contains general node information such as the fingerprint`", kNodeInformation};

static constexpr Fields kBootModeInformation{
    field<&BootModeInformation::mode>("mode", "The possible BootModes"),
    field<&BootModeInformation::secureboot>("secureboot", "SecureBoot status")};
constinit const RecordOf<BootModeInformation> BootModeInformation::record{"BootModeInformation", "Holds the Bootmodes",
                                                                          kBootModeInformation};

static constexpr Fields kNodeStatus{
    field<&NodeStatus::memory>("memory"),
    field<&NodeStatus::root>("root"),
    field<&NodeStatus::swap>("swap"),
    field<&NodeStatus::uptime>("uptime", "The current uptime of the server.", kCount),
    field<&NodeStatus::loadavg>("loadavg", "Load for 1, 5 and 15 minutes."),
    field<&NodeStatus::current_kernel>("current-kernel"),
    field<&NodeStatus::kversion>("kversion", "The current kernel version (LEGACY string type)."),
    field<&NodeStatus::cpu>("cpu", "Total CPU usage since last query."),
    field<&NodeStatus::wait>("wait", "Total IO wait since last query."),
    field<&NodeStatus::cpuinfo>("cpuinfo"),
    field<&NodeStatus::info>("info"),
    field<&NodeStatus::boot_info>("boot-info")};
constinit const RecordOf<NodeStatus> NodeStatus::record{"NodeStatus", "The Node status", kNodeStatus};

static constexpr Fields kUpdateAptDatabase{field<&UpdateAptDatabase::notify>("notify").null_when_unset(),
                                           field<&UpdateAptDatabase::quiet>("quiet").null_when_unset()};
constinit const RecordOf<UpdateAptDatabase> UpdateAptDatabase::record{"UpdateAptDatabase", "", kUpdateAptDatabase};

static constexpr Fields kNodeLocation{
    field<&NodeLocation::name>("name", "A location name.",
                               StringSchema{.max_length = 128, .format = &single_line_pattern}),
    field<&NodeLocation::latitude>("latitude", "The latitude of the nodes location in degrees.",
                                   NumberSchema{.minimum = -90, .maximum = 90}),
    field<&NodeLocation::longitude>("longitude", "The longitude of the nodes location in degrees.",
                                    NumberSchema{.minimum = -180, .maximum = 180})};
constinit const RecordOf<NodeLocation> NodeLocation::record{"NodeLocation", "Location information about a node.",
                                                            kNodeLocation};

static constexpr Fields kNodeConfig{field<&NodeConfig::acme>("acme"),
                                    field<&NodeConfig::acmedomain0>("acmedomain0"),
                                    field<&NodeConfig::acmedomain1>("acmedomain1"),
                                    field<&NodeConfig::acmedomain2>("acmedomain2"),
                                    field<&NodeConfig::acmedomain3>("acmedomain3"),
                                    field<&NodeConfig::acmedomain4>("acmedomain4"),
                                    field<&NodeConfig::http_proxy>("http-proxy"),
                                    field<&NodeConfig::email_from>("email-from"),
                                    field<&NodeConfig::ciphers_tls_1_3>("ciphers-tls-1.3"),
                                    field<&NodeConfig::ciphers_tls_1_2>("ciphers-tls-1.2"),
                                    field<&NodeConfig::default_lang>("default-lang"),
                                    field<&NodeConfig::description>("description"),
                                    field<&NodeConfig::task_log_max_days>("task-log-max-days"),
                                    field<&NodeConfig::consent_text>("consent-text"),
                                    field<&NodeConfig::location>("location")};
constinit const RecordOf<NodeConfig> NodeConfig::record{"NodeConfig", "", kNodeConfig};

// How the host is doing; and its power switch.
#include <sys/statfs.h>
#include <sys/utsname.h>
#include <sys/wait.h>

#include "access-control/privileges.hpp"
#include "dqz-api-types/node.hpp"
#include "schema/enumeration.hpp"
#include "server/api/nodes/host.hpp"
#include "server/host/api_certificate.hpp"
#include "server/host/resolv_conf.hpp"
#include "sys/command.hpp"
#include "sys/host.hpp"
#include "sys/statistics.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

enum class NodePowerCommand { reboot, shutdown };
constexpr auto words(NodePowerCommand) {
  return enumeration({{"reboot", "Restart the server"}, {"shutdown", "Shutdown the server"}});
}

struct SwitchPower {
  std::string node;  // may have its domain
  NodePowerCommand command{};

  static constexpr auto fields() {
    constexpr StringSchema kName{.description = zek::kNode.description, .format = &domain_pattern};
    return Fields{field<&SwitchPower::node>(kName), field<&SwitchPower::command>("Node Power command type.")};
  }
};

dqz::KernelVersionInformation read_kernel() {
  utsname host{};
  if (uname(&host) != 0) throw SystemError();
  const auto text = [](const char* field) { return text::is_utf8(field) ? std::string(field) : std::string(); };
  return {text(host.sysname), text(host.release), text(host.version), text(host.machine)};
}

dqz::StorageStatus read_root_file_system() {
  struct statfs status{};
  if (statfs("/", &status) != 0) throw SystemError();
  const auto block = static_cast<std::uint64_t>(status.f_frsize ? status.f_frsize : status.f_bsize);
  return {.total = status.f_blocks * block,
          .used = (status.f_blocks - status.f_bfree) * block,
          .avail = status.f_bavail * block};
}

// The same record that backup servers answer with.
dqz::NodeStatus get_status(AtHost, RpcEnvironment) {
  const sys::MemInfo memory = sys::read_proc_meminfo();
  static sys::CpuUsage usage;  // since somebody looked last
  sys::CpuStat cpu = sys::read_proc_stat();
  usage.add_shares(cpu);
  const sys::CpuInfo processors = sys::read_proc_cpuinfo();
  const dqz::KernelVersionInformation kernel = read_kernel();
  const bool legacy = sys::is_legacy_boot();
  return {.memory = {memory.memtotal, memory.memtotal - memory.memavailable, memory.memfree},
          .root = read_root_file_system(),
          .swap = {memory.swaptotal, memory.swapused, memory.swapfree},
          .uptime = static_cast<std::uint64_t>(std::max(0.0, sys::read_proc_uptime().uptime)),
          .loadavg = sys::read_proc_loadavg(),
          .current_kernel = kernel,
          .kversion = fmt::format("{} {} {}", kernel.sysname, kernel.release, kernel.version),
          .cpu = cpu.cpu,
          .wait = cpu.wait,
          .cpuinfo = {processors.model, processors.sockets, processors.cpus},
          .info = {server::read_certificate_info().fingerprint.value_or("")},
          .boot_info = {legacy ? dqz::BootMode("legacy-bios") : dqz::BootMode("efi"),
                        !legacy && !sys::is_secure_boot_off()}};
}

bool is_this_host(std::string_view name) {
  const std::size_t end = std::min(name.find('.'), name.size());
  if (!text::equals_ignoring_case(name.substr(0, end), sys::nodename())) return name == "localhost";
  return end == name.size() ||
         text::equals_ignoring_case(name.substr(end + 1), server::read_resolv_conf().settings.search.value_or(""));
}

void switch_power(SwitchPower parameters, RpcEnvironment) {
  // Elsewhere any name stands for this host. Here it would go down in place of the one that was meant.
  if (!is_this_host(parameters.node)) throw Error("'{}' is not this host", parameters.node);
  const std::string action = parameters.command == NodePowerCommand::reboot ? "reboot" : "poweroff";
  const sys::CommandOutput output = sys::execute({.arguments = {"systemctl", action}});
  try {
    sys::check_command_output(output);
  } catch (const Error& error) {
    throw Error("{} {}", WIFSIGNALED(output.wait_status) ? "systemctl" : "command failed with", error.message());
  }
}

constexpr Permission kMaySwitchPower = privilege("system/status", access_control::kSysPowerManagement);

constexpr ApiMethod kGet =
    api_method<get_status>({.description = "Read node memory, CPU and (root) disk usage", .access = &kMayAuditStatus});
constexpr ApiMethod kSwitch = api_method<switch_power>(
    {.description = "Reboot or shutdown the node.", .access = &kMaySwitchPower, .is_protected = true});

}  // namespace

constinit const Router node_status{.get = &kGet, .post = &kSwitch};

}  // namespace api

// Virtual machines and containers of hypervisor clusters: as they are listed, their current status and their
// snapshots.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// The common part of the two kinds of guests. It has no record, so it can't be read or written by
// itself; use VmEntry or LxcEntry.
struct GuestEntry {
  std::optional<double> cpu, cpus;
  std::optional<std::int64_t> diskread, diskwrite;
  std::optional<std::string> lock;
  std::optional<std::int64_t> maxmem, netin, netout;
  std::optional<double> pressurecpusome, pressureiofull, pressureiosome, pressurememoryfull, pressurememorysome;
  // Besides vmid the only member here that isn't optional, so code must expect the measurements to
  // be absent.
  IsRunning status;
  std::optional<bool> is_template;
  std::optional<std::int64_t> uptime;
  std::uint32_t vmid;
};

// One line of a list of virtual machines, and at the same time the base of the detailed status.
struct VmEntry : GuestEntry {
  std::optional<std::int64_t> maxdisk, mem, memhost;
  std::optional<std::string> name;
  std::optional<std::int64_t> pid;
  std::optional<double> pressurecpufull;
  std::optional<std::string> qmpstatus, running_machine, running_qemu;
  std::optional<bool> serial;
  std::optional<std::string> tags;

  static const schema::RecordOf<VmEntry> record;
};

struct QemuStatus : VmEntry {
  std::optional<bool> agent;
  std::optional<QemuConfigVgaClipboard> clipboard;
  // Kept as plain JSON, so its contents have to be checked where they are used.
  JsonValue ha;
  std::optional<bool> spice;

  static const schema::RecordOf<QemuStatus> record;
};

struct LxcEntry : GuestEntry {
  // Unsigned, unlike the other sizes, so take care when comparing or subtracting them: a negative
  // difference would wrap around.
  std::optional<std::uint64_t> disk;
  std::optional<std::int64_t> maxdisk, maxswap, mem;
  std::optional<std::string> name, tags;

  static const schema::RecordOf<LxcEntry> record;
};

// Can be passed wherever an LxcEntry is expected by reference, since it only adds to one.
struct LxcStatus : LxcEntry {
  JsonValue ha;

  static const schema::RecordOf<LxcStatus> record;
};

struct LxcSnapshot {
  std::string description, name;  // "current" is no snapshot, but the guest as it is
  // Refers to the other snapshot by name, not by pointer, so finding it means searching the list.
  std::optional<std::string> parent;
  std::optional<std::int64_t> snaptime;

  static const schema::RecordOf<LxcSnapshot> record;
};

// Keeps the members of the container's snapshot, so "current" can turn up here too.
struct QemuSnapshot : LxcSnapshot {
  std::optional<bool> vmstate;

  static const schema::RecordOf<QemuSnapshot> record;
};

}  // namespace vxq

#include "daemon/notify.hpp"

#include <cstdint>
#include <systemd/sd-daemon.h>

#include "text/error.hpp"
#include "text/system_error.hpp"

namespace daemons {
namespace {

// The environment keeps the manager's address: the program that takes over from this one needs it too.
constexpr int kKeepEnvironment = 0;

void check(int result) {
  if (result < 0) throw SystemError(-result);
}

void notify(const std::string& text) {
  if (text.contains('\0')) throw Error("notification with a NUL byte");
  check(sd_notify(kKeepEnvironment, text.c_str()));
}

}  // namespace

void notify_ready() { notify("READY=1"); }
void notify_reloading() { notify("RELOADING=1"); }
void notify_main_pid(pid_t pid) { notify("MAINPID=" + std::to_string(pid)); }
void notify_status(const std::string& text) { notify("STATUS=" + text); }

void notify_barrier() { check(sd_notify_barrier(kKeepEnvironment, UINT64_MAX)); }

}  // namespace daemons

/*
 * Sends state changes to systemd as `KEY=value` texts. Readiness turns a failed send into an
 * exception; the messages of a reload go through notify_and_wait, and the status text is sent
 * without a look at the result.
 */
#include "daemon/notify.hpp"

#include <cstdint>
#include <systemd/sd-daemon.h>

#include "logging/log.hpp"
#include "text/system_error.hpp"

namespace daemons {
namespace {

// The environment keeps the manager's address: the program that takes over from this one needs it too.
constexpr int kKeepEnvironment = 0;

int notify(const std::string& text) { return sd_notify(kKeepEnvironment, text.c_str()); }

// sd_notify returns 0 where no manager listens, so just a negative result, a negated errno, is a
// failure. UINT64_MAX sets no time limit: the caller blocks until the barrier is answered.
void notify_and_wait(const std::string& text, const char* about) {
  if (int result = notify(text); result < 0)
    logging::error("failed to notify systemd about the {}: {}", about, text::system_error(-result));
  if (int result = sd_notify_barrier(kKeepEnvironment, UINT64_MAX); result < 0)
    logging::error("failed to wait on systemd-processing: {}", text::system_error(-result));
}

}  // namespace

void notify_ready() {
  if (int result = notify("READY=1"); result < 0) throw SystemError(-result);
}
void notify_reloading() { notify_and_wait("RELOADING=1", "state change"); }
void notify_main_pid(pid_t pid) { notify_and_wait(fmt::format("MAINPID={}", pid), "new main pid"); }
void notify_status(const std::string& text) { notify("STATUS=" + text); }

}  // namespace daemons

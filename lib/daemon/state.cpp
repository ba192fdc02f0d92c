/*
 * Holds the shutdown state of the process: a reload flag, a count of busy work and the latches
 * that others wait on. Signals and callers end up in request_shutdown(), which sets the latches
 * for a stop and a shutdown. last_worker_latch is checked both there and when a Busy ends, since
 * either the request or the end of the work may come last.
 */
#include "daemon/state.hpp"

#include <atomic>
#include <csignal>

#include "logging/log.hpp"

namespace daemons {
namespace {

std::atomic<bool> reload = false;
std::atomic<int> busy = 0;

void check_last_worker() {
  if (is_shutdown_requested() && busy == 0) last_worker_latch().set();
}

Async<void> run_busy(Async<void> work) {
  Busy until_its_end;
  co_await std::move(work);
}

Async<void> react_until(Async<void> signals, async::Latch end) { co_await async::race(std::move(signals), end.wait()); }

}  // namespace

const async::Latch& shutdown_latch() {
  static const async::Latch latch;
  return latch;
}

const async::Latch& stop_latch() {
  static const async::Latch latch;
  return latch;
}

const async::Latch& end_of_patience_latch() {
  static const async::Latch latch;
  return latch;
}

void request_shutdown() {
  logging::info("request_shutdown");
  // Comes before the shutdown latch, so that whoever that one wakes can already tell a stop from a
  // reload.
  if (!reload) stop_latch().set();
  shutdown_latch().set();
  check_last_worker();
}

void request_reload() {
  // The flag must be set before request_shutdown() reads it, or the reload would count as a stop.
  // The exchange makes a second reload request do nothing.
  if (!reload.exchange(true)) request_shutdown();
}

bool is_shutdown_requested() { return shutdown_latch().is_set(); }
bool is_reload_requested() { return reload; }

Busy::Busy() { ++busy; }
Busy::~Busy() {
  --busy;
  check_last_worker();
}

const async::Latch& last_worker_latch() {
  static const async::Latch latch;
  return latch;
}

void spawn_internal_task(Async<void> work) { async::spawn(run_busy(std::move(work))); }

void catch_signals(async::Latch end) {
  logging::info("catching shutdown signal");
  auto interrupted = async::each_signal(SIGINT, [] {
    logging::info("got shutdown request (SIGINT)");
    // Takes back an earlier reload, so that request_shutdown() sets the stop latch even if the
    // shutdown latch is set already.
    reload = false;
    request_shutdown();
  });
  logging::info("catching reload signal");
  auto hung_up = async::each_signal(SIGHUP, [] {
    logging::info("got reload request (SIGHUP)");
    request_reload();
  });
  sigset_t requests;
  sigemptyset(&requests);
  sigaddset(&requests, SIGHUP);
  sigaddset(&requests, SIGINT);
  pthread_sigmask(SIG_UNBLOCK, &requests, nullptr);  // blocked by the process that this one replaces
  async::spawn(react_until(std::move(interrupted), end));
  async::spawn(react_until(std::move(hung_up), end));
}

}  // namespace daemons

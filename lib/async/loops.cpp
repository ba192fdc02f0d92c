/*
 * Runs one event loop per processor, each served by a single thread, and deals out new coroutines
 * among them in turn. run() sets the loops up around the main coroutine and takes them down once
 * that ends; in between, they are found through one global pointer. An executor wrapped around a
 * loop carries an errand, which holds party and log, and puts it on the thread for each step that
 * it executes.
 */
#include "async/loops.hpp"

#include <algorithm>
#include <atomic>
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>

#include "async/party.hpp"
#include "logging/log.hpp"
#include "sys/blocking.hpp"

namespace asio = boost::asio;

namespace async {
namespace {

struct EventLoop : asio::io_context {
  EventLoop() : asio::io_context(1) {}
  using asio::io_context::shutdown;

  // Without this, run() would return as soon as a loop has nothing to do.
  asio::executor_work_guard<executor_type> work{get_executor()};
};

struct Program {
  std::vector<std::unique_ptr<EventLoop>> loops;
  std::atomic<std::size_t> next = 0;
};
std::atomic<Program*> running = nullptr;

Program& program() {
  Program* current = running;
  if (!current) throw Error("no event loop is running");
  return *current;
}

// Makes its errand that of the thread around every step of the coroutines that run on it.
template <class Inner>
struct ErrandExecutor {
  // Asio derives new executors from a given one through require() and prefer(). Both wrap the
  // result again, or the errand would be lost on the way.
  Inner inner;
  SharedErrand errand;

  template <class Property>
    requires asio::can_query_v<const Inner&, Property>
  decltype(auto) query(const Property& property) const noexcept(noexcept(asio::query(inner, property))) {
    return asio::query(inner, property);
  }
  template <class Property>
    requires asio::can_require_v<const Inner&, Property>
  auto require(const Property& property) const {
    auto next = asio::require(inner, property);
    return ErrandExecutor<decltype(next)>{next, errand};
  }
  template <class Property>
    requires asio::can_prefer_v<const Inner&, Property>
  auto prefer(const Property& property) const {
    auto next = asio::prefer(inner, property);
    return ErrandExecutor<decltype(next)>{next, errand};
  }
  template <class F>
  void execute(F&& step) const {
    inner.execute([own = errand, step = std::forward<F>(step)]() mutable {
      // Puts the thread's former errand back when the step returns or throws, since the next step
      // on this loop may belong to somebody else.
      const OnErrand here(std::move(own));
      std::move(step)();
    });
  }
  friend bool operator==(const ErrandExecutor&, const ErrandExecutor&) noexcept = default;
};
using PlainLoop = asio::io_context::executor_type;
static_assert(sizeof(ErrandExecutor<PlainLoop>) <= 3 * sizeof(void*), "must fit into Loop without an allocation");

Loop with_errand(const Loop& loop, std::shared_ptr<logging::TaskLog> log, std::string party) {
  const auto* outer = loop.target<ErrandExecutor<PlainLoop>>();
  // An errand that is already there is replaced, not wrapped once more, so the executor keeps its
  // size and type however often this is applied.
  const auto* plain = outer ? &outer->inner : loop.target<PlainLoop>();
  if (!plain) throw Error("not an event loop of this program");
  return ErrandExecutor<PlainLoop>{*plain, std::make_shared<const Errand>(std::move(log), std::move(party))};
}

void log_failure(const std::exception_ptr& error) {
  if (error) logging::error("background work failed: {}", chain(error));
}

}  // namespace

std::vector<Loop> loops() {
  std::vector<Loop> all;
  for (auto& loop : program().loops) all.push_back(loop->get_executor());
  return all;
}

Loop next_loop() {
  auto& current = program();
  // With 4 loops, the calls get loops 0, 1, 2, 3, 0 and so on. The counter is atomic because any
  // thread may ask.
  return current.loops[current.next++ % current.loops.size()]->get_executor();
}

void spawn(Async<void> work) { spawn(next_loop(), std::move(work)); }
void spawn(Loop loop, Async<void> work) {
  const OnErrand nobodys(nullptr);  // on the caller's own loop, the first step is done at once
  asio::co_spawn(loop, std::move(work), log_failure);
}

// His tasks are a party of their own: while they work, he still wants to look at them.
Loop with_task_log(Loop loop, std::shared_ptr<logging::TaskLog> log) {
  return with_errand(loop, std::move(log), current_party() + " tasks");
}

Loop in_name_of(std::string party, Loop loop) {
  return with_errand(loop, errand ? errand->log : nullptr, std::move(party));
}

const std::string& current_party() {
  // Outlives every call, as a reference to it is returned. The other reference is good only as
  // long as the errand lives, so copy the name to keep it.
  static const std::string own;
  return errand ? errand->party : own;
}

static void serve(EventLoop& loop) {
  const sys::NoBlocking guard;
  loop.run();
}

void detail::run(Async<void> main) {
  Program own;
  // hardware_concurrency() may return 0 where the number is unknown, but loops[0] is needed in any
  // case.
  for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i)
    own.loops.push_back(std::make_unique<EventLoop>());
  Program* none = nullptr;
  if (!running.compare_exchange_strong(none, &own)) throw Error("the event loops are running already");

  std::exception_ptr error;
  // This runs on the first loop, which the calling thread serves itself, so error needs no lock.
  asio::co_spawn(*own.loops[0], std::move(main), [&](std::exception_ptr ended) {
    error = ended;
    for (auto& loop : own.loops) loop->stop();
  });
  std::vector<std::thread> threads;
  for (std::size_t i = 1; i < own.loops.size(); ++i) threads.emplace_back([&own, i] { serve(*own.loops[i]); });
  serve(*own.loops[0]);
  // From here on no thread runs a loop, so the coroutines that are left can be dropped from this
  // one.
  for (auto& thread : threads) thread.join();
  workers().finish();  // an answer of a name server may need a minute, and nobody waits for it

  // Dropping a coroutine may hand the rest of it to another loop, so all must still be there in the second round.
  for (int round = 0; round < 2; ++round)
    for (auto& loop : own.loops) loop->shutdown();
  own.loops.clear();
  // Cleared only after the loops are gone: what the dropped coroutines destroy may still ask for a
  // loop.
  running = nullptr;
  if (error) std::rethrow_exception(error);
}

}  // namespace async

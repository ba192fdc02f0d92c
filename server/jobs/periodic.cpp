/*
 * Spawns the timed passes in a race with the shutdown latch, which ends them.
 */
#include "server/jobs/periodic.hpp"

#include "daemon/state.hpp"

namespace server {

void start_periodic(std::chrono::seconds period, async::First first, std::function<Async<void>()> pass,
                    std::function<void(std::exception_ptr)> failed) {
  // Captures nothing: the closure is gone when the coroutine resumes, while its parameter lives in
  // the frame.
  auto run = [](Async<void> passes) -> Async<void> {
    co_await async::race(std::move(passes), daemons::shutdown_latch().wait());
  };
  async::spawn(run(async::every(period, first, std::move(pass), std::move(failed))));
}

}  // namespace server

// Limits how many do something at the same time, in the whole process.
#pragma once
#include "async/async.hpp"

namespace async {

// Gives out a number of permits. Parties that wait for one take turns, however much each of them asks for: whoever was
// served longest ago, or never, is next.
class Semaphore {
  struct State;

 public:
  enum class Next { kOldest, kNewest };  // of what one party waits for

  struct Rules {
    std::size_t permits;
    // Where a permit may be held for long, some stay free for newcomers: a party gets another one only while this many
    // times as many are free as it has. With 1, one party gets half of all, and two get a third each.
    std::size_t reserve = 0;
    Next next = Next::kOldest;
  };

  explicit Semaphore(Rules rules);
  explicit Semaphore(std::size_t permits) : Semaphore(Rules{.permits = permits}) {}

  // Given back where it ends.
  using Permit = std::shared_ptr<void>;
  Async<Permit> acquire() const { return acquire_from(state_); }

 private:
  static Async<Permit> acquire_from(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

}  // namespace async

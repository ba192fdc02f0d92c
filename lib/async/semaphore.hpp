// Limits how many coroutines do something at the same time.
#pragma once
#include "async/async.hpp"

namespace async {

// Gives out a number of permits, in the order in which they are asked for. Only for coroutines of one loop.
class Semaphore {
  struct State;

 public:
  explicit Semaphore(std::size_t permits);

  // Given back where it ends.
  using Permit = std::shared_ptr<void>;
  Async<Permit> acquire() const { return acquire_from(state_); }

 private:
  static Permit take(std::shared_ptr<State> state);
  static Async<Permit> acquire_from(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

}  // namespace async

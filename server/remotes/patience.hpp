// For lists that many remotes fill: each of them is waited for, but not at every request anew.
#pragma once
#include "async/async.hpp"
#include "server/remotes/shared_names.hpp"

namespace server {

// With one remote or node while the others have answered, and where it was silent the last time.
inline constexpr std::chrono::seconds kPatience(10), kShortPatience(1);

// `name` is that of the remote or node. Throws async::TimedOut where it is silent.
template <class T>
Async<T> ask_patiently(std::string name, Async<T> call) {
  static SharedNames silent;
  try {
    T answer = co_await async::with_time_limit(silent.contains(name) ? kShortPatience : kPatience, std::move(call));
    silent.erase(name);
    co_return answer;
  } catch (const async::TimedOut&) {
    silent.insert(name);
    throw;
  }
}

}  // namespace server

// Who causes the work that goes on: a client's address, the account that he has logged in to, a remote; "" is the
// program itself. What all share is handed out by turns among these parties (see semaphore.hpp and holding.hpp), so
// that a flood holds up nobody but the one who makes it.
//
// The party follows coroutines over every wait, into blocking() and its like, and into what they start on their own
// loop. Nothing passes it on by hand.
#pragma once
#include "async/async.hpp"

namespace async {

// That of the work that this thread does right now.
const std::string& current_party();

// The same loop, for coroutines that work for this party.
Loop in_name_of(std::string party, Loop loop);

// Lets this work count for another party than its caller's.
template <class T>
Async<T> in_name_of(std::string party, Async<T> work) {
  if (party == current_party()) return work;
  return [](std::string other, Async<T> own) -> Async<T> {
    std::optional<detail::Value<T>> value;
    std::vector<Async<void>> members;
    members.push_back(detail::keep(std::move(own), value));
    const Loop loop = in_name_of(std::move(other), co_await boost::asio::this_coro::executor);
    const auto ended = co_await detail::side_by_side(std::move(members), detail::Until::kAllEnded,
                                                     detail::Clock::time_point::max(), loop);
    if (!value) std::rethrow_exception(ended.errors[0]);
    if constexpr (!std::is_void_v<T>) co_return std::move(*value);
  }(std::move(party), std::move(work));
}

}  // namespace async

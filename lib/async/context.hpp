// What the current coroutine belongs to: the log of its worker task, or nothing.
#pragma once
#include <memory>

namespace async {

// Follows a coroutine over every wait, into blocking() and computing(), and into the coroutines that it starts on its
// own loop. Only the logger knows what is behind it.
inline thread_local std::shared_ptr<void> current_context;

}  // namespace async

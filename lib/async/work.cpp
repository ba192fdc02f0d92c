#include "async/work.hpp"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>

namespace asio = boost::asio;

namespace async {

struct Work::Cancellation : asio::cancellation_signal {};

// Asio waits once more after a coroutine that never had to wait. Should that throw, the process would end.
static Async<void> end_calmly(Async<void> work) {
  std::exception_ptr error;
  try {
    co_await std::move(work);
  } catch (...) {
    error = std::current_exception();
  }
  co_await asio::this_coro::throw_if_cancelled(false);
  if (error) std::rethrow_exception(error);
}

// Only the work itself owns the signal: there is none to send once it has ended or was dropped with its loop.
void Work::start(const Loop& loop, Async<void> work, std::function<void(std::exception_ptr)> ended) {
  const auto signal = std::make_shared<Cancellation>();
  signal_ = signal;
  auto on_end = [signal, ended = std::move(ended)](std::exception_ptr error) {
    if (ended) ended(std::move(error));
  };
  asio::co_spawn(loop, end_calmly(std::move(work)), asio::bind_cancellation_slot(signal->slot(), std::move(on_end)));
}

void Work::end() const {
  if (const auto signal = signal_.lock()) signal->emit(asio::cancellation_type::terminal);
}

}  // namespace async

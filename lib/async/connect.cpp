#include "async/connect.hpp"

#include <future>
#include <map>

#include "async/loops.hpp"
#include "async/semaphore.hpp"
#include "text/system_error.hpp"

using namespace std::chrono_literals;

namespace async {
namespace {

constexpr auto kMostPatience = 60s;

using Addresses = std::vector<sys::Address>;

struct LookUp {
  std::promise<Addresses> promise = {};
  std::shared_future<Addresses> answer = promise.get_future().share();
  Latch answered = {};
};

// Those that are under way, by name. Never destroyed: the last answers may come while the program exits.
class LookUps {
 public:
  static LookUps& all() {
    static auto& all = *new LookUps;
    return all;
  }

  // A new one keeps the place until it is answered.
  std::shared_ptr<const LookUp> join(const std::string& host, Semaphore::Permit place) {
    std::lock_guard lock(mutex_);
    auto& open = open_[host];
    if (!open) {
      const auto look_up = std::make_shared<LookUp>();
      name_servers().post([this, host, look_up, place = std::move(place)] { answer(host, *look_up); });
      open = look_up;  // only now: nobody must wait for one that could not begin
    }
    return open;
  }

 private:
  void answer(const std::string& host, LookUp& look_up) {
    try {
      look_up.promise.set_value(sys::look_up(host));
    } catch (const Error& error) {
      look_up.promise.set_exception(
          std::make_exception_ptr(Error("failed to lookup address information: {}", error.message())));
    }
    {
      std::lock_guard lock(mutex_);
      open_.erase(host);
    }
    look_up.answered.set();
  }

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<LookUp>> open_;
};

}  // namespace

Async<Addresses> look_up(std::string host) {
  static const Semaphore places({.permits = 256, .reserve = 3});
  auto place = co_await places.acquire();
  const auto joined = LookUps::all().join(host, std::move(place));
  co_await joined->answered.wait();
  co_return joined->answer.get();
}

Addresses look_up_until(std::chrono::steady_clock::time_point end, const std::string& host) {
  const auto joined = LookUps::all().join(host, nullptr);
  if (joined->answer.wait_until(end) != std::future_status::ready) throw TimedOut("no name server has answered");
  return joined->answer.get();
}

Async<sys::Fd> connect(sys::Address address) {
  sys::Fd socket(::socket(address.get()->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) throw SystemError();
  const auto end = std::chrono::steady_clock::now() + kMostPatience;
  while (::connect(socket.get(), address.get(), address.size) != 0) {
    if (errno == EINPROGRESS) {
      co_await writable(socket.get());
      int error = 0;
      socklen_t size = sizeof error;
      ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
      if (error) throw SystemError(error);
      break;
    }
    // What a unix socket says whose queue is full.
    if (errno != EAGAIN || std::chrono::steady_clock::now() > end) throw SystemError();
    co_await sleep(10ms);
  }
  co_return socket;
}

}  // namespace async

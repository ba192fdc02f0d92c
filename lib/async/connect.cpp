/*
 * Finds the addresses of hosts and opens non-blocking connections. Look-ups run on threads of
 * their own, and callers who ask for the same host meanwhile share one. What it finds is
 * remembered, and serves later callers when the name servers fail or take longer than a second.
 * Coroutines wait for an answer through a latch, blocking callers through the shared future.
 */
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
constexpr auto kForNews = 1s;  // of a host whose addresses are known
constexpr std::size_t kMostNames = 10'000;

using Addresses = std::vector<sys::Address>;

struct LookUp {
  std::promise<Addresses> promise = {};
  std::shared_future<Addresses> answer = promise.get_future().share();
  Latch answered = {};
};

// Those that are under way, and what the last ones found. Never destroyed: answers may come while the program exits.
class LookUps {
 public:
  static LookUps& all() {
    static auto& all = *new LookUps;
    return all;
  }

  // A new one keeps the place until it is answered.
  std::shared_ptr<const LookUp> join(const std::string& host, Semaphore::Permit place) {
    std::lock_guard lock(mutex_);
    // A null entry counts as none, so what is left here when post() throws is begun anew by the
    // next caller.
    auto& open = open_[host];
    if (!open) {
      const auto look_up = std::make_shared<LookUp>();
      name_servers().post([this, host, look_up, place = std::move(place)] { answer(host, *look_up); });
      open = look_up;  // only now: nobody must wait for one that could not begin
    }
    return open;
  }

  // What the name servers said before; empty where they said nothing.
  Addresses last(const std::string& host) {
    std::lock_guard lock(mutex_);
    const auto known = last_.find(host);
    return known == last_.end() ? Addresses() : known->second;
  }

 private:
  Addresses find(const std::string& host) {
    try {
      return sys::look_up(host);
    } catch (const sys::NoSuchHost&) {
      // That the host doesn't exist is an answer, not a failure: the known addresses aren't used
      // instead, and answer() then stores an empty list over them.
      throw;
    } catch (const Error&) {
      if (Addresses known = last(host); !known.empty()) return known;
      throw;
    }
  }

  void answer(const std::string& host, LookUp& look_up) {
    Addresses found;
    try {
      found = find(host);
      look_up.promise.set_value(found);
    } catch (const Error& error) {
      look_up.promise.set_exception(
          std::make_exception_ptr(Error("failed to lookup address information: {}", error.message())));
    }
    {
      std::lock_guard lock(mutex_);
      open_.erase(host);
      if (last_.size() >= kMostNames) last_.clear();
      last_[host] = std::move(found);
    }
    // Comes last, so that whoever is woken on a loop finds the answer ready and get() doesn't
    // block there.
    look_up.answered.set();
  }

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<LookUp>> open_;
  std::map<std::string, Addresses> last_;
};

Async<Addresses> ask_name_servers(std::string host) {
  static const Semaphore places({.permits = 256, .reserve = 3});
  auto place = co_await places.acquire();
  const auto joined = LookUps::all().join(host, std::move(place));
  co_await joined->answered.wait();
  co_return joined->answer.get();
}

}  // namespace

Async<Addresses> look_up(std::string host) {
  Addresses last = LookUps::all().last(host);
  if (last.empty()) co_return co_await ask_name_servers(std::move(host));
  // Losing the race cancels only the waiting. A look-up that has begun goes on and renews what
  // last() gives to the next caller.
  auto first = co_await race(ask_name_servers(std::move(host)), sleep(kForNews));
  co_return first.index() == 0 ? std::get<0>(std::move(first)) : std::move(last);
}

Addresses look_up_until(std::chrono::steady_clock::time_point end, const std::string& host) {
  Addresses last = LookUps::all().last(host);
  // With 30 s left and known addresses, this waits 1 s for news and then returns the known ones.
  if (!last.empty()) end = std::min(end, std::chrono::steady_clock::now() + kForNews);
  const auto joined = LookUps::all().join(host, nullptr);
  if (joined->answer.wait_until(end) == std::future_status::ready) return joined->answer.get();
  if (last.empty()) throw TimedOut("no name server has answered");
  return last;
}

Async<sys::Fd> connect(sys::Address address) {
  sys::Fd socket(::socket(address.get()->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) throw SystemError();
  const auto end = std::chrono::steady_clock::now() + kMostPatience;
  while (::connect(socket.get(), address.get(), address.size) != 0) {
    if (errno == EINPROGRESS) {
      // The socket becomes writable when the attempt has ended either way; SO_ERROR tells which.
      co_await writable(socket.get());
      int error = 0;
      socklen_t size = sizeof error;
      ::getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
      if (error) throw SystemError(error);
      break;
    }
    // What a unix socket says whose queue is full.
    if (errno != EAGAIN || std::chrono::steady_clock::now() > end) throw SystemError();
    // The patience of 60 s bounds only these retries, not the wait for writable() above.
    co_await sleep(10ms);
  }
  co_return socket;
}

}  // namespace async

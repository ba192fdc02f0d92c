#include "server/remotes/patience.hpp"

#include "async/shared.hpp"
#include "client/client_error.hpp"
#include "server/remotes/connections.hpp"

namespace server {
namespace {

using client::ApiRequester, client::ClientError, client::CollectedResponse;

ClientError no_answer() { return {ClientError::TimedOut, "the remote doesn't answer"}; }

// Owns what the call needs.
Async<CollectedResponse> make_call(std::shared_ptr<ApiRequester> remote, std::string method, std::string path,
                                   std::optional<std::string> body) {
  co_return co_await remote->call(std::move(method), std::move(path), std::move(body));
}

// A remote that needs long for one answer may be quick with others.
Async<void> look_for_sign_of_life(std::string id, std::shared_ptr<ApiRequester> remote) {
  try {
    co_await async::with_time_limit(kPatience - 2 * kTurn, remote->call("GET", "/api2/extjs/version", {}));
  } catch (const async::TimedOut&) {
    note_silence({id});
  } catch (const std::exception&) {  // the client has noted it
  }
}

Async<void> wait_until(const async::Latch& ended, Clock::time_point end) {
  if (!ended.is_set() && Clock::now() < end) co_await async::race(ended.wait(), async::sleep(end - Clock::now()));
}

class PatientClient final : public ApiRequester {
 public:
  PatientClient(std::string id, std::shared_ptr<ApiRequester> remote, Patience patience)
      : id_(std::move(id)), remote_(std::move(remote)), patience_(patience) {}

  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override {
    auto own = co_await own_.acquire();  // first: who waits for it keeps no other remote waiting
    auto all = co_await patience_.place();
    auto place = std::make_shared<std::pair<Patience::Place, Patience::Place>>(std::move(own), std::move(all));
    const async::Loop loop = co_await boost::asio::this_coro::executor;
    std::shared_ptr<async::Run<CollectedResponse>> answer;
    co_await patience_.wait(parts_of(id_, path), std::move(place), remote_, [&] {
      answer = async::start(loop, make_call(remote_, std::move(method), std::move(path), std::move(body)));
      return answer->ended;
    });
    co_return std::move(answer->value());
  }

 private:
  const std::string id_;
  const std::shared_ptr<ApiRequester> remote_;
  const Patience patience_;
  const async::Semaphore own_{5};
};

}  // namespace
std::shared_ptr<ApiRequester> Patience::connect(const zek_config::Remote& remote) const {
  return connect(remote.id, connect_to_remote(remote));
}

std::shared_ptr<ApiRequester> Patience::connect(std::string id, std::shared_ptr<ApiRequester> remote) const {
  return std::make_shared<PatientClient>(std::move(id), std::move(remote), *this);
}

// Each who asks gets 20 of them, and fewer where many do.
Async<Patience::Place> Patience::place() {
  static const async::Semaphore places({.permits = 40, .reserve = 1});
  return places.acquire();
}

Async<void> Patience::wait(Parts parts, Place place, std::shared_ptr<ApiRequester> remote,
                           std::function<async::Latch()> begin) const {
  const std::string& id = parts.front();
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const bool is_short = for_each_ <= kPatience;
  if (const auto silence = find_silence({id}); silence && is_short) {
    place.reset();
    if (is_to_be_asked(id)) async::spawn(loop, look_for_sign_of_life(id, remote));
    co_await wait_until(*silence, Clock::now() + kGlimpse);
    if (!silence->is_set()) throw no_answer();
  }
  const auto start = Clock::now();
  const bool is_slow = is_short && find_silence(parts);
  const auto end = is_slow ? start + kGlimpse : std::max(std::min(end_, start + for_each_), start + kTurn);
  const bool is_late = end <= start + kTurn;
  const async::Latch ended = begin();
  // Late ones leave their places more quickly: nobody knows how many more are silent.
  if (!is_slow) co_await wait_until(ended, start + (is_late ? kGlimpse : kTurn));
  place.reset();
  if (!ended.is_set() && !is_late) async::spawn(loop, look_for_sign_of_life(id, std::move(remote)));
  co_await wait_until(ended, end);
  if (ended.is_set()) co_return;
  note_silence(parts);
  throw no_answer();
}

}  // namespace server

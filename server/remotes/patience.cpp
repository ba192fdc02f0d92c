#include "server/remotes/patience.hpp"

#include "client/client_error.hpp"

namespace server {
namespace {

using client::ApiRequester, client::CollectedResponse;

// Owns what the call needs.
Async<CollectedResponse> make_call(std::shared_ptr<ApiRequester> remote, Clock::duration limit, std::string method,
                                   std::string path, std::optional<std::string> body) {
  try {
    co_return co_await async::with_time_limit(limit, remote->call(std::move(method), std::move(path), std::move(body)));
  } catch (const async::TimedOut&) {
  }
  std::rethrow_exception(no_answer());
}

Async<void> wait_until(const async::Latch& ended, Clock::time_point end) {
  if (!ended.is_set() && Clock::now() < end) co_await async::race(ended.wait(), async::sleep(end - Clock::now()));
}

class PatientClient final : public ApiRequester {
 public:
  PatientClient(std::shared_ptr<Silences> silences, std::shared_ptr<ApiRequester> remote, Patience patience)
      : silences_(std::move(silences)), remote_(std::move(remote)), patience_(patience) {}

  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override {
    auto own = co_await own_.acquire();  // first: who waits for it keeps no other remote waiting
    auto all = co_await patience_.place();
    auto place = std::make_shared<std::pair<Patience::Place, Patience::Place>>(std::move(own), std::move(all));
    const async::Loop loop = co_await boost::asio::this_coro::executor;
    std::shared_ptr<async::Run<CollectedResponse>> answer;
    co_await patience_.wait(silences_, path, std::move(place), [&] {
      auto work = make_call(remote_, patience_.for_each(), std::move(method), path, std::move(body));
      answer = async::start(loop, noted(silences_, path, std::move(work)));
      return answer->ended;
    });
    co_return std::move(answer->value());
  }

 private:
  const std::shared_ptr<Silences> silences_;
  const std::shared_ptr<ApiRequester> remote_;
  const Patience patience_;
  const async::Semaphore own_{5};
};

}  // namespace

std::shared_ptr<ApiRequester> Patience::connect(const zek_config::Remote& remote) const {
  return connect(Contact::with(remote)->silences, connect_to_remote(remote));
}

std::shared_ptr<ApiRequester> Patience::connect(std::shared_ptr<Silences> silences,
                                                std::shared_ptr<ApiRequester> remote) const {
  return std::make_shared<PatientClient>(std::move(silences), std::move(remote), *this);
}

// Each who asks gets 20 of them, and fewer where many do.
Async<Patience::Place> Patience::place() {
  static const async::Semaphore places({.permits = 40, .reserve = 1});
  return places.acquire();
}

Async<void> Patience::wait(std::shared_ptr<Silences> silences, std::string question, Place place,
                           std::function<async::Latch()> begin) const {
  const bool is_job = for_each_ > kPatience;  // which waits for everybody
  std::optional<Silence> silence;
  while (!is_job && (silence = silences->find(question))) {
    place.reset();
    if (silence->is_yours) break;
    co_await wait_until(silence->end, Clock::now() + kGlimpse);
    if (!silence->end.is_set()) std::rethrow_exception(silence->error);
  }
  const auto start = Clock::now();
  const bool is_late = end_ < start + kTurn;
  const Clock::duration time = silence ? kGlimpse : is_late ? kTurn : std::min(end_ - start, for_each_);
  const async::Latch answered = begin();
  // Late ones leave their places more quickly: nobody knows how many more are silent.
  if (place) co_await wait_until(answered, start + (is_late ? kGlimpse : kTurn));
  place.reset();
  co_await wait_until(answered, start + time);
  if (answered.is_set()) co_return;
  if (silence) std::rethrow_exception(silence->error);
  if (!is_late) silences->note(question, start, no_answer());
  std::rethrow_exception(no_answer());
}

}  // namespace server

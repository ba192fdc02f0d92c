/*
 * Puts a limit on how long a read from a remote may keep its caller and a place among the running
 * reads. A read takes a permit of its client, then one of the whole process, and starts its
 * question as separate work. `wait` then watches the latch of that work, gives both permits back
 * after a short turn and goes on waiting without them until the time is up.
 */
#include "server/remotes/patience.hpp"

namespace server {
namespace {

using client::ApiRequester, client::CollectedResponse;

Async<void> wait_until(const async::Latch& ended, Clock::time_point end) {
  if (!ended.is_set() && Clock::now() < end) co_await async::race(ended.wait(), async::sleep(end - Clock::now()));
}

// Owns the client.
Async<CollectedResponse> read_from(std::shared_ptr<ApiRequester> remote, std::string path) {
  co_return co_await remote->read(std::move(path));
}

class PatientClient final : public ApiRequester {
 public:
  PatientClient(std::shared_ptr<Contact> contact, std::shared_ptr<ApiRequester> remote, Patience patience)
      : contact_(std::move(contact)), remote_(std::move(remote)), patience_(patience) {}

  Async<CollectedResponse> read(std::string path, client::LatestPiece) override {
    auto own = co_await own_.acquire();  // first: who waits for it keeps no other remote waiting
    auto all = co_await patience_.place();
    // One handle for both permits, so that `wait` can return them with one reset. They are moved
    // all the way, as a copy left here would hold them until the answer.
    auto place = std::make_shared<std::pair<Patience::Place, Patience::Place>>(std::move(own), std::move(all));
    const async::Loop loop = co_await boost::asio::this_coro::executor;
    std::shared_ptr<async::Run<CollectedResponse>> answer;
    co_await patience_.wait(contact_->health, path, std::move(place), [&](bool in_vain) {
      auto work = noted(contact_->health, path, read_from(remote_, path));
      answer = in_vain ? contact_->questions.join(std::move(work), path, Clock::now() - kPatience / 2)
                       : async::start(loop, std::move(work));
      return answer->ended;
    });
    // Reached only with an answer, since `wait` throws when there is none.
    co_return answer->take();
  }
  // Goes straight through, without permits or a time limit of its own.
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override {
    return remote_->call(std::move(method), std::move(path), std::move(body));
  }

 private:
  const std::shared_ptr<Contact> contact_;
  const std::shared_ptr<ApiRequester> remote_;
  const Patience patience_;
  const async::Semaphore own_{5};
};

}  // namespace

std::shared_ptr<ApiRequester> Patience::connect(const zek_config::Remote& remote) const {
  return connect(Contact::with(remote), connect_to_remote(remote));
}

std::shared_ptr<ApiRequester> Patience::connect(std::shared_ptr<Contact> contact,
                                                std::shared_ptr<ApiRequester> remote) const {
  return std::make_shared<PatientClient>(std::move(contact), std::move(remote), *this);
}

// Each who asks gets 20 of them, and fewer where many do.
Async<Patience::Place> Patience::place() {
  // Static, so that all `Patience` objects of the process draw on the same permits.
  static const async::Semaphore places({.permits = 40, .reserve = 1});
  return places.acquire();
}

Async<void> Patience::wait(std::shared_ptr<client::Health> health, std::string question, Place place,
                           std::function<async::Latch(bool)> begin) const {
  const bool is_job = for_each_ > kPatience;  // which waits for everybody
  const std::exception_ptr in_vain = is_job ? nullptr : health->in_vain(question);
  // A question that has failed before gets no place: it is still asked, but waited for only
  // `kGlimpse`, and then the old failure is thrown.
  if (in_vain) place.reset();
  const auto start = Clock::now();
  // With less than `kTurn` left until `end_`, the question still gets a full `kTurn`. If that runs
  // out, it isn't noted in `health`.
  const bool is_late = end_ < start + kTurn;
  const Clock::duration time = in_vain ? kGlimpse : is_late ? kTurn : std::min(end_ - start, for_each_);
  const async::Latch answered = begin(in_vain != nullptr);
  // Where many are silent, the others leave their places more quickly: nobody knows how many more there are.
  if (place) co_await wait_until(answered, start + (*silent_ < 20 ? kTurn : kGlimpse));
  // Counted when the turn ends, not when the question is given up, so the 20th silent one already
  // shortens the turns that begin after it.
  if (place && !answered.is_set()) ++*silent_;
  place.reset();
  // Measured from `start`, so the turn is part of the time and not added to it.
  co_await wait_until(answered, start + time);
  if (answered.is_set()) co_return;
  if (in_vain) std::rethrow_exception(in_vain);
  const auto no_answer = std::make_exception_ptr(client::ClientError::no_answer());
  if (!is_late) health->note(question, start, no_answer);
  std::rethrow_exception(no_answer);
}

}  // namespace server

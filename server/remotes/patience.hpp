// For whoever asks many remotes. Each answer is kept apart, and whoever is silent takes nothing from the others:
//
//   const Patience patience;  // of one list
//   auto found = co_await ask_all(clusters, [&](const Remote& cluster) {
//     return vxq::VxqClient(patience.connect(cluster))(vxq::list_sdn_zones, …);
//   });
//
// A list waits 10 s for all answers, but only a moment for one that somebody has waited for in vain. While a remote
// gives no sign of life, questions to it fail at once: see client/multi_client.hpp.
#pragma once
#include "async/semaphore.hpp"
#include "server/remotes/connections.hpp"

namespace server {

class Patience {
 public:
  // A list's: 10 s for all answers, though at least a second for each.
  explicit Patience(Clock::duration for_all = kPatience, Clock::duration for_each = kPatience)
      : end_(Clock::now() + for_all), for_each_(for_each) {}
  // For all about one remote: 10 s for each answer.
  static Patience with_one() { return Patience(std::chrono::hours(1)); }
  // A job's: as long as the client has.
  static Patience of_job() { return Patience(std::chrono::hours(24), std::chrono::hours(1)); }

  // The remote as connect_to_remote() has it. At most 20 calls are made at once for one caller, 5 of them to one
  // remote; those that take longer than a second don't count.
  std::shared_ptr<client::ApiRequester> connect(const zek_config::Remote& remote) const;
  std::shared_ptr<client::ApiRequester> connect(std::shared_ptr<Contact> contact,
                                                std::shared_ptr<client::ApiRequester> remote) const;

  // The same for any question, which `begin` asks and which goes on to its end: see noted(). Where it was asked in vain
  // before, `begin` joins one that is under way.
  using Place = async::Semaphore::Permit;
  static Async<Place> place();
  Async<void> wait(std::shared_ptr<client::Health> health, std::string question, Place place,
                   std::function<async::Latch(bool in_vain)> begin) const;

 private:
  Clock::time_point end_;
  Clock::duration for_each_;
  std::shared_ptr<std::atomic<int>> silent_ = std::make_shared<std::atomic<int>>(0);  // who kept a place for a second
};

template <class T>
struct AnswerOf {
  zek_config::Remote remote;
  std::expected<T, std::exception_ptr> answer;
};

// Calls `call(Remote)` for all remotes at once and returns what comes of each, in their order.
template <class Call, class T = std::invoke_result_t<const Call&, const zek_config::Remote&>::value_type>
Async<std::vector<AnswerOf<T>>> ask_all(std::vector<zek_config::Remote> remotes, Call call) {
  auto answers = co_await async::on_all(
      remotes, [&](const zek_config::Remote& remote) -> Async<T> { co_return co_await call(remote); });
  std::vector<AnswerOf<T>> all;
  for (std::size_t i = 0; i < remotes.size(); ++i) all.push_back({std::move(remotes[i]), std::move(answers[i])});
  co_return all;
}

}  // namespace server

// For lists that many remotes fill. Whoever answers is waited for. Whoever was silent holds the next lists up no more,
// but is still asked behind their backs: as soon as an answer comes in time, the lists wait for him again.
//
//   static Questions questions;  // each list has its own
//   const auto status = co_await questions.ask(remote.id, cluster(vxq::get_cluster_status), places);
#pragma once
#include <mutex>
#include <set>

#include "async/semaphore.hpp"
#include "server/remotes/parallel_fetcher.hpp"
#include "server/remotes/shared_names.hpp"

namespace server {

// How long a list waits for those whom it asks.
inline constexpr std::chrono::milliseconds kPatience(10'000);
// So long it waits for everybody, even when its time is over. Whoever has said nothing by then leaves his place, among
// those who are asked at once, to the next one.
inline constexpr std::chrono::milliseconds kTurn(1'000);

// One that is under way. It goes on to its end when nobody waits any more.
struct Question {
  std::string to;
  std::chrono::steady_clock::time_point start, deadline;  // nobody waits longer
  bool is_given_up = false;
  async::Latch ended = {};
};
template <class T>
struct QuestionFor : Question {
  std::expected<T, std::exception_ptr> answer = std::unexpected(nullptr);
};

class Questions {
 public:
  // The answer to `call`, which asks somebody of this name: a remote, or a part of one. Throws where he is silent.
  template <class T>
  Async<T> ask(std::string to, Async<T> call, async::Semaphore places, std::chrono::milliseconds patience = kPatience) {
    auto place = co_await places.acquire();
    const auto question = begin(std::move(to), std::move(call), co_await boost::asio::this_coro::executor,
                                std::chrono::steady_clock::now() + patience);
    co_await wait(*question, std::move(place));
    if (!question->answer) std::rethrow_exception(question->answer.error());
    co_return std::move(*question->answer);
  }

  // The two halves of it, for questions that several wait for. `end` is that of the list's time.
  template <class T>
  std::shared_ptr<QuestionFor<T>> begin(std::string to, Async<T> call, async::Loop loop,
                                        std::chrono::steady_clock::time_point end) {
    auto question = std::make_shared<QuestionFor<T>>(open(std::move(to), end));
    async::spawn(std::move(loop), carry_out(question, std::move(call)));
    return question;
  }
  Async<void> wait(Question& question, async::Semaphore::Permit place);

  // Whether no answer came in time when he was asked last.
  bool is_silent(const std::string& name) const { return silent_.contains(name); }

 private:
  template <class T>
  Async<void> carry_out(std::shared_ptr<QuestionFor<T>> question, Async<T> call) {
    try {
      question->answer = co_await std::move(call);
    } catch (...) {
      question->answer = std::unexpected(std::current_exception());
    }
    close(*question, question->answer ? nullptr : question->answer.error());
  }

  Question open(std::string to, std::chrono::steady_clock::time_point end);
  void close(Question& question, const std::exception_ptr& error);
  void give_up(Question& question);

  SharedNames silent_;  // when they were asked last
  std::mutex mutex_;
  std::set<std::string> asked_;  // those of them whom a question is under way to
};

template <class T>
struct AnswerOf {
  zek_config::Remote remote;
  std::expected<T, std::exception_ptr> answer;
};

// Calls `call(Remote, async::Semaphore places)` for all remotes at once and returns what each of them answers, in their
// order. As many questions are asked at once as there are places.
template <class Call, class T = std::invoke_result_t<const Call&, zek_config::Remote, async::Semaphore>::value_type>
Async<std::vector<AnswerOf<T>>> ask_all(std::vector<zek_config::Remote> remotes, Call call) {
  const async::Semaphore places(kCallsAtOnce);
  auto answers = co_await async::on_all(
      remotes, [&](const zek_config::Remote& remote) -> Async<T> { co_return co_await call(remote, places); });
  std::vector<AnswerOf<T>> all;
  for (std::size_t i = 0; i < remotes.size(); ++i) all.push_back({std::move(remotes[i]), std::move(answers[i])});
  co_return all;
}

}  // namespace server

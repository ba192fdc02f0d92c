#include "async/semaphore.hpp"

#include <algorithm>
#include <deque>
#include <list>
#include <map>
#include <mutex>

#include "async/loops.hpp"
#include "async/party.hpp"

namespace async {

struct Semaphore::State : std::enable_shared_from_this<State> {
  explicit State(const Rules& given) : rules(given), free(given.permits) {}

  struct Waiter {
    std::shared_ptr<Wakeup> wakeup;
    Permit permit;
  };
  struct Party {
    std::size_t held = 0;
    std::deque<std::weak_ptr<Waiter>> waiting = {};  // those that gave up have expired
  };
  using Parties = std::map<std::string, Party>;

  Permit take_or_wait(const std::shared_ptr<Waiter>& waiter);
  void give_back(Parties::iterator party);

 private:
  bool may_take(const Party& party) const { return free > 0 && party.held * rules.reserve < free; }
  Permit take(Parties::iterator party);
  std::shared_ptr<Waiter> next_of(Party& party) const;
  std::vector<std::shared_ptr<Waiter>> serve();
  void forget_if_idle(Parties::iterator party) {
    if (party->second.held == 0 && party->second.waiting.empty()) parties.erase(party);
  }

  const Rules rules;
  std::mutex mutex;
  std::size_t free;
  Parties parties;                     // those that have or want something
  std::list<Parties::iterator> turns;  // those that wait; whoever has his share is passed over
};

Semaphore::Permit Semaphore::State::take(Parties::iterator party) {
  --free;
  ++party->second.held;
  return Permit(this, [state = shared_from_this(), party](void*) { state->give_back(party); });
}

Semaphore::Permit Semaphore::State::take_or_wait(const std::shared_ptr<Waiter>& waiter) {
  const std::lock_guard lock(mutex);
  const auto party = parties.try_emplace(current_party()).first;
  auto& waiting = party->second.waiting;
  if (waiting.empty() && may_take(party->second)) return take(party);
  if (waiting.empty()) turns.insert(party->second.held == 0 ? turns.begin() : turns.end(), party);
  waiting.push_back(waiter);
  return nullptr;
}

// Should a waiter give up just when it gets its permit, both end here, and the permit goes on: never while this is
// locked.
void Semaphore::State::give_back(Parties::iterator party) {
  std::vector<std::shared_ptr<Waiter>> served;
  {
    const std::lock_guard lock(mutex);
    ++free;
    --party->second.held;
    forget_if_idle(party);
    served = serve();
  }
  for (const auto& waiter : served) Wakeup::wake(waiter->wakeup);
}

std::vector<std::shared_ptr<Semaphore::State::Waiter>> Semaphore::State::serve() {
  std::vector<std::shared_ptr<Waiter>> served;
  while (true) {
    const auto turn = std::ranges::find_if(turns, [this](auto party) { return may_take(party->second); });
    if (turn == turns.end()) return served;
    const auto party = *turn;
    turns.erase(turn);
    if (auto waiter = next_of(party->second)) {
      waiter->permit = take(party);
      served.push_back(std::move(waiter));
    }
    if (party->second.waiting.empty()) {
      forget_if_idle(party);
    } else {
      turns.push_back(party);
    }
  }
}

std::shared_ptr<Semaphore::State::Waiter> Semaphore::State::next_of(Party& party) const {
  std::shared_ptr<Waiter> waiter;
  while (!waiter && !party.waiting.empty()) {
    const bool newest = rules.next == Next::kNewest;
    waiter = (newest ? party.waiting.back() : party.waiting.front()).lock();
    newest ? party.waiting.pop_back() : party.waiting.pop_front();
  }
  return waiter;
}

Semaphore::Semaphore(Rules rules) : state_(std::make_shared<State>(rules)) {}

Async<Semaphore::Permit> Semaphore::acquire_from(std::shared_ptr<State> state) {
  const auto waiter =
      std::make_shared<State::Waiter>(std::make_shared<Wakeup>(co_await boost::asio::this_coro::executor));
  if (Permit permit = state->take_or_wait(waiter)) co_return permit;
  co_await Wakeup::wait(waiter->wakeup);
  co_return std::move(waiter->permit);
}

}  // namespace async

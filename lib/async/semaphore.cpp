/*
 * Hands out permits so that waiting parties take turns. Whoever asks gets one at once if nobody of
 * its party waits and the party is within its share; otherwise it joins its party's list, and the
 * party stands in turns. A permit that comes back goes to the first party there that may take it,
 * and the waiter is woken after the mutex is released. Each permit keeps the state alive, even
 * beyond the semaphore.
 */
#include "async/semaphore.hpp"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>

#include "async/loops.hpp"
#include "async/party.hpp"

namespace async {

struct Semaphore::State : std::enable_shared_from_this<State> {
  explicit State(const Rules& given) : rules(given), free(given.permits) {}

  struct Waiter;
  struct Party {
    std::size_t held = 0;
    std::uint64_t served = 0;  // the number of its latest permit; 0 for none
    std::list<Waiter*> waiting = {};
  };
  using Parties = std::map<std::string, Party>;

  struct Waiter {
    const std::shared_ptr<State> state;
    const std::shared_ptr<Wakeup> wakeup;
    Permit permit = {};
    Parties::iterator party = {};
    std::optional<std::list<Waiter*>::iterator> place = {};  // while it waits

    // Also reached when a cancelled wait throws, so that no list keeps a pointer to a waiter that
    // is gone.
    ~Waiter() { state->leave(*this); }
  };

  bool take_or_wait(Waiter& waiter);
  void leave(const Waiter& waiter);
  void give_back(Parties::iterator party);

 private:
  // With 9 permits and a reserve of 2, a party alone gets 3: then 6 are free, and 3 * 2 < 6 fails.
  // A party that holds none may take the last one.
  bool may_take(const Party& party) const { return free > 0 && party.held * rules.reserve < free; }
  Permit take(Parties::iterator party);
  void line_up(Parties::iterator party);
  std::vector<std::shared_ptr<Wakeup>> serve();
  void forget_idle() {
    if (turns.empty()) std::erase_if(parties, [](const auto& each) { return each.second.held == 0; });
  }

  const Rules rules;
  std::mutex mutex;
  std::size_t free;
  std::uint64_t given = 0;
  Parties parties;                     // those that have or want something; while anybody waits, all that were served
  std::list<Parties::iterator> turns;  // those that wait; whoever has his share is passed over
};

Semaphore::Permit Semaphore::State::take(Parties::iterator party) {
  --free;
  ++party->second.held;
  party->second.served = ++given;
  // The pointer only makes the permit non-null; the deleter gives back instead of deleting. The
  // iterator stays valid, since a party that holds permits is not erased.
  return Permit(this, [state = shared_from_this(), party](void*) { state->give_back(party); });
}

bool Semaphore::State::take_or_wait(Waiter& waiter) {
  const std::lock_guard lock(mutex);
  waiter.party = parties.try_emplace(current_party()).first;
  auto& waiting = waiter.party->second.waiting;
  // This overtakes nobody who could be served: serve() goes on until no waiting party may take a
  // permit, and only a returned one changes that.
  if (waiting.empty() && may_take(waiter.party->second)) {
    waiter.permit = take(waiter.party);
    return true;
  }
  if (waiting.empty()) line_up(waiter.party);
  waiter.place = waiting.insert(waiting.end(), &waiter);
  return false;
}

// Should a waiter give up just when it gets its permit, both end here, and the permit goes on: never while this is
// locked.
void Semaphore::State::give_back(Parties::iterator party) {
  std::vector<std::shared_ptr<Wakeup>> served;
  {
    const std::lock_guard lock(mutex);
    ++free;
    --party->second.held;
    served = serve();
    forget_idle();
  }
  for (auto& waiter : served) Wakeup::wake(std::move(waiter));
}

void Semaphore::State::leave(const Waiter& waiter) {
  const std::lock_guard lock(mutex);
  // Without a place, it was served or never had to wait, and is in no list.
  if (!waiter.place) return;
  auto& [held, served, waiting] = waiter.party->second;
  waiting.erase(*waiter.place);
  if (!waiting.empty()) return;
  turns.remove(waiter.party);
  // A party that was served before stays while others wait, or it would come back as one never
  // served and go ahead of them.
  if (served == 0) parties.erase(waiter.party);
  forget_idle();
}

void Semaphore::State::line_up(Parties::iterator party) {
  const auto served = [](Parties::iterator each) { return each->second.served; };
  // Sorted by latest permit: among 0, 3 and 7, a party with 5 goes before the 7, and one with 0
  // behind the other 0.
  turns.insert(std::ranges::upper_bound(turns, served(party), {}, served), party);
}

std::vector<std::shared_ptr<Wakeup>> Semaphore::State::serve() {
  std::vector<std::shared_ptr<Wakeup>> served;
  while (true) {
    const auto turn = std::ranges::find_if(turns, [this](auto party) { return may_take(party->second); });
    if (turn == turns.end()) return served;
    const auto party = *turn;
    // Taken out before take() changes the number by which turns is sorted. If more of its waiters
    // are left, the party lines up again, now at the end.
    turns.erase(turn);
    auto& waiting = party->second.waiting;
    Waiter& next = *(rules.next == Next::kNewest ? waiting.back() : waiting.front());
    waiting.erase(*std::exchange(next.place, std::nullopt));
    next.permit = take(party);
    served.push_back(next.wakeup);
    if (!waiting.empty()) line_up(party);
  }
}

Semaphore::Semaphore(Rules rules) : state_(std::make_shared<State>(rules)) {}

Async<Semaphore::Permit> Semaphore::acquire_from(std::shared_ptr<State> state) {
  // Lives in the coroutine's frame, so the pointer to it in the list holds good while this is
  // suspended.
  State::Waiter waiter{state, std::make_shared<Wakeup>(co_await boost::asio::this_coro::executor)};
  if (!state->take_or_wait(waiter)) co_await Wakeup::wait(waiter.wakeup);
  co_return std::move(waiter.permit);
}

}  // namespace async

/*
 * Keeps the sum of all holdings within the stock's limit by ending the largest. A holding is in
 * the list from its construction until it is ended or destroyed, whichever comes first, and
 * clearing end_ keeps it from leaving twice. The stock's mutex guards all this and stays locked
 * while an end function runs.
 */
#include "async/holding.hpp"

#include <algorithm>
#include <utility>

namespace async {

Holding::Holding(Stock& stock, const std::string& party, std::function<void()> end)
    : stock_(stock), end_(std::move(end)) {
  const std::lock_guard lock(stock_.mutex_);
  party_ = stock_.parties_.try_emplace(party).first;
  ++party_->second.holdings;
  place_ = stock_.holdings_.insert(stock_.holdings_.end(), this);
}

Holding::~Holding() {
  const std::lock_guard lock(stock_.mutex_);
  if (end_) leave();
}

void Holding::hold(std::size_t size) {
  const std::lock_guard lock(stock_.mutex_);
  if (!end_) return;
  resize(size);
  while (stock_.size_ > stock_.most_) stock_.end_largest();
}

void Holding::resize(std::size_t size) {
  const std::size_t more = size - std::exchange(size_, size);  // wraps around where it is less, and so do the sums
  stock_.size_ += more;
  party_->second.size += more;
}

void Holding::leave() {
  resize(0);
  stock_.holdings_.erase(place_);
  if (--party_->second.holdings == 0) stock_.parties_.erase(party_);
}

void Stock::make_room() {
  const std::lock_guard lock(mutex_);
  if (!holdings_.empty()) end_largest();
}

void Stock::end_largest() {
  // The party's total counts first: with a limit of 100, holdings of 60 and 20 against another
  // party's 50 lose the 60, which leaves 70.
  Holding& largest = **std::ranges::max_element(
      holdings_, {}, [](const Holding* each) { return std::pair(each->party_->second.size, each->size_); });
  largest.leave();
  std::exchange(largest.end_, nullptr)();
}

}  // namespace async

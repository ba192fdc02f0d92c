#include "client/answer_memory.hpp"

#include <algorithm>
#include <mutex>
#include <set>

#include "client/client_error.hpp"

namespace client {
namespace {

constexpr std::size_t kMost = 512 << 20;
constexpr std::size_t kLong = 1 << 20;  // so long a text gives way while it waits, too

std::mutex mutex;  // of all sizes and of the next two
std::set<AnswerMemory*> under_way;
std::size_t total = 0;

[[noreturn]] void refuse() {
  throw ClientError::longer_than_allowed("the answers of all remotes take too much memory, this one the most");
}

}  // namespace

class AnswerMemory::Text : public http::Source {
 public:
  Text(http::Body text, std::shared_ptr<AnswerMemory> memory) : text_(std::move(text)), memory_(std::move(memory)) {}

  Async<std::string> next() override {
    std::string piece = co_await (length_ < kLong ? text_.next() : next_unless_given_up());
    length_ += piece.size();
    memory_->last_piece_ = std::chrono::steady_clock::now();
    memory_->take(piece.size());
    co_return piece;
  }

 private:
  Async<std::string> next_unless_given_up() {
    auto first = co_await async::race(text_.next(), memory_->gave_way_.wait());
    if (first.index() == 1) refuse();
    co_return std::get<0>(std::move(first));
  }

  http::Body text_;
  std::shared_ptr<AnswerMemory> memory_;
  std::size_t length_ = 0;
};

http::Body AnswerMemory::count(http::Body text, std::shared_ptr<AnswerMemory> memory) {
  const auto size = text.size();
  return http::Body(std::make_unique<Text>(std::move(text), std::move(memory)), size);
}

bool AnswerMemory::is_growing() const {
  return std::chrono::steady_clock::now() - last_piece_ < std::chrono::seconds(5);
}

AnswerMemory::~AnswerMemory() {
  const std::lock_guard lock(mutex);
  give_back();
}

void AnswerMemory::take(std::size_t bytes) {
  const std::lock_guard lock(mutex);
  if (!gave_way_.is_set()) {
    under_way.insert(this);
    size_ += bytes;
    total += bytes;
  }
  while (total > kMost) {
    AnswerMemory* largest = *std::ranges::max_element(under_way, {}, &AnswerMemory::size_);
    largest->give_back();
    largest->gave_way_.set();
  }
  if (gave_way_.is_set()) refuse();
}

void AnswerMemory::give_back() {
  total -= std::exchange(size_, 0);
  under_way.erase(this);
}

}  // namespace client

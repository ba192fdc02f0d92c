#include "client/answer_memory.hpp"

#include "client/client_error.hpp"

namespace client {
namespace {

constexpr std::size_t kMost = 512 << 20;
constexpr std::size_t kLong = 1 << 20;  // so long a text gives way while it waits, too

async::Stock& all_answers() {
  static auto& all = *new async::Stock(kMost);
  return all;
}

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
    *memory_->latest_ = std::chrono::steady_clock::now();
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

bool AnswerMemory::is_growing() const { return std::chrono::steady_clock::now() - *latest_ < std::chrono::seconds(5); }

AnswerMemory::AnswerMemory(const std::string& remote, LatestPiece latest)
    : latest_(std::move(latest)), holding_(all_answers(), remote, [gave_way = gave_way_] { gave_way.set(); }) {}

void AnswerMemory::take(std::size_t bytes) {
  holding_.hold(size_ += bytes);
  if (gave_way_.is_set()) refuse();
}

}  // namespace client

#include "http/records.hpp"

#include "async/party.hpp"
#include "async/work.hpp"
#include "http/signal.hpp"

namespace http {

namespace asio = boost::asio;

constexpr char kSeparator = 0x1e;
constexpr std::size_t kMostRecord = 16 << 20;

// Both ends live on one loop, so nothing here needs a lock.
struct Sink::Pipe {
  std::function<Async<void>(Sink)> producer;
  Signal changed = {};
  std::string piece = {};  // written and not yet taken
  std::exception_ptr error = {};
  bool ended = false, abandoned = false;
};

Async<void> Sink::write(std::string piece) {
  const auto pipe = pipe_;
  while (!pipe->piece.empty() && !pipe->abandoned) co_await pipe->changed.wait();
  if (pipe->abandoned) throw Error("nobody reads the body any more");
  pipe->piece = std::move(piece);
  pipe->changed.notify();
}

Body produced(std::function<Async<void>(Sink)> producer) {
  class Produced : public Source {
   public:
    explicit Produced(std::function<Async<void>(Sink)> producer) : producer_(std::move(producer)) {}
    ~Produced() override {
      if (!pipe_) return;
      pipe_->abandoned = true;
      writing_.end();
    }

    Async<std::string> next() override {
      if (!pipe_) start(async::in_name_of(party_, co_await asio::this_coro::executor));
      while (pipe_->piece.empty() && !pipe_->ended) co_await pipe_->changed.wait();
      if (pipe_->piece.empty() && pipe_->error) std::rethrow_exception(pipe_->error);
      pipe_->changed.notify();
      co_return std::exchange(pipe_->piece, {});
    }

   private:
    void start(const async::Loop& loop) {
      pipe_ = std::make_shared<Sink::Pipe>(std::move(producer_));
      writing_.start(loop, pipe_->producer(Sink(pipe_)), [pipe = pipe_](std::exception_ptr error) {
        pipe->error = std::move(error);
        pipe->ended = true;
        pipe->changed.notify();
      });
    }

    std::function<Async<void>(Sink)> producer_;
    const std::string party_ = async::current_party();  // who asked for it, whoever sends it
    std::shared_ptr<Sink::Pipe> pipe_;
    async::Work writing_;
  };
  return Body(std::make_unique<Produced>(std::move(producer)));
}

std::string encode_json_seq_record(std::string_view member, std::string_view json) {
  return fmt::format("{}{{\"{}\":{}}}\n", kSeparator, member, json);
}

Async<std::optional<std::string>> JsonSeqRecords::next() {
  std::size_t searched = 0;
  while (true) {
    const auto end = arrived_.find(kSeparator, searched);
    if (end == 0) {
      arrived_.erase(0, 1);
    } else if (end != std::string::npos) {
      std::string record = arrived_.substr(0, end);
      arrived_.erase(0, end + 1);
      co_return record;
    } else if (!ended_) {
      if (arrived_.size() > kMostRecord) throw Error("a record of the answer is longer than 16 MiB");
      searched = arrived_.size();
      const std::string piece = co_await body_.next();
      ended_ = piece.empty();
      arrived_ += piece;
    } else {
      if (arrived_.ends_with('\n')) arrived_.pop_back();
      if (arrived_.empty()) co_return std::nullopt;
      co_return std::exchange(arrived_, {});
    }
  }
}

}  // namespace http

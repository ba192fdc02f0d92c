// The memory of one answer: its text, and what is read of it. All answers that are under way share 512 MiB, so that a
// few remotes can't take it from the others (see async/holding.hpp).
#pragma once
#include "async/holding.hpp"
#include "http/message.hpp"
#include "json/memory.hpp"

namespace client {

// When the latest piece of an answer came, for those on the same loop.
using LatestPiece = std::shared_ptr<std::chrono::steady_clock::time_point>;
inline LatestPiece no_piece_yet() { return std::make_shared<std::chrono::steady_clock::time_point>(); }

class AnswerMemory final : public json::Memory {
 public:
  // `remote` is whoever answers.
  explicit AnswerMemory(const std::string& remote = {}, LatestPiece latest = no_piece_yet());

  // The same text, counted while it comes. A long one ends with a ClientError as soon as it has to give way.
  static http::Body count(http::Body text, std::shared_ptr<AnswerMemory> memory);

  bool is_growing() const;  // a piece of the text came just now

 private:
  class Text;

  void take(std::size_t bytes) override;

  std::size_t size_ = 0;
  const LatestPiece latest_;
  async::Latch gave_way_;
  async::Holding holding_;
};

}  // namespace client

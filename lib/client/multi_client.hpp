// The client of a whole cluster: it knows several nodes and asks whichever of them answers.
#pragma once
#include <atomic>

#include "client/health.hpp"
#include "client/requester.hpp"

namespace client {

struct Node {
  std::string host;
  std::shared_ptr<StreamRequester> client;
};

// Asks for the version. Nothing where the node is there, otherwise what speaks against it.
Async<std::optional<ClientError>> find_failure(std::shared_ptr<StreamRequester> node, Clock::duration patience);

// What changes something is sent to one node; only where nothing could be sent, the next one gets it. What only reads
// goes on to the next node when one fails or refuses it, and while nothing comes from one it is asked of the next one,
// too: the first answer counts. Nodes known as unreachable come last.
//
// While somebody waits to read, and while the remote is silent, its nodes are asked for their version, as a sign of
// life.
class MultiClient final : public StreamRequester, public std::enable_shared_from_this<MultiClient> {
 public:
  // At least one node.
  MultiClient(std::vector<Node> nodes, std::shared_ptr<Health> health);

  Async<CollectedResponse> read(std::string path, LatestPiece latest) override;
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override;
  Async<http::Response> call_streaming(std::string path) override;
  Async<std::shared_ptr<http::Stream>> open_websocket(std::string path) override;

 private:
  template <class T>
  using Put = std::function<Async<T>(StreamRequester& node, LatestPiece latest)>;  // puts a question
  struct Question;
  struct Attempt;

  template <class T>
  Async<T> ask(Put<T> put, Clock::duration grace = {});
  template <class T>
  Async<std::optional<T>> ask_nodes(const Put<T>& put, Question& question, bool is_beside_silent_one = false);
  Async<std::optional<Attempt>> begin_attempt(Question& question);
  template <class T>
  Async<T> ask_node(const Put<T>& put, const Attempt& attempt);
  template <class T>
  Async<std::optional<T>> ask_others_meanwhile(const Put<T>& put, Question& question, Attempt& attempt);
  Async<void> wait_for_better_node(Question& question, const Attempt& attempt);
  Async<void> note_answer(const Attempt& attempt) const;
  Async<bool> report_if_away(const Attempt& attempt, const ClientError& failure) const;

  void watch_silence();
  static Async<void> watch(std::weak_ptr<MultiClient> silent);
  void look_for_signs(const async::Loop& loop);
  static Async<void> look_for_sign(std::shared_ptr<MultiClient> remote, std::size_t node, Clock::duration time);
  Clock::time_point last_answer(std::size_t node) const { return health_->last_answer(nodes_[node].host); }
  Async<void> report(std::size_t node, std::optional<std::string> failure) const;

  const std::vector<Node> nodes_;
  const std::shared_ptr<Health> health_;
  std::atomic<std::size_t> current_ = 0;                     // who answered last, and is asked first
  std::atomic<bool> is_watched_ = false;                     // while the remote is silent
  std::vector<std::atomic<bool>> short_looks_, long_looks_;  // for signs of life, under way at each node
};

}  // namespace client

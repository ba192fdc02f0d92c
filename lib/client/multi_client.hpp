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
  struct Question;
  struct Pair;

  template <class T>
  Async<T> ask(Question<T> question);
  template <class T>
  Async<T> ask_next(Question<T>& question, bool is_beside_another);
  template <class T>
  static Async<T> ask_first(Question<T>& question, StreamRequester& node, Pair& pair);
  template <class T>
  Async<T> ask_others_meanwhile(Question<T>& question, Pair& pair);

  // Of the nodes that are left: one that has answered anything since then, otherwise one that isn't known as
  // unreachable, otherwise any.
  std::optional<std::size_t> choose(const std::vector<Clock::time_point>& left, Clock::time_point since,
                                    const std::set<std::string>& unreachable = {}) const;
  Async<std::set<std::string>> unreachable() const;
  Async<void> report(std::size_t node, std::optional<std::string> failure) const;

  void look_for_signs(const async::Loop& loop);
  static Async<void> look_for_sign(std::shared_ptr<MultiClient> remote, std::size_t look);
  void watch_silence();
  static Async<void> watch(std::weak_ptr<MultiClient> silent);

  const std::vector<Node> nodes_;
  const std::shared_ptr<Health> health_;
  std::atomic<std::size_t> current_ = 0;  // who answered last, and is asked first
  std::atomic<bool> is_watched_ = false;  // while the remote is silent
  std::vector<std::atomic<bool>> looks_;  // under way: one at each node, and another one with more patience
};

}  // namespace client

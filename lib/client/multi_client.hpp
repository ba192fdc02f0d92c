// The client of a whole cluster: it knows several nodes and asks whichever of them answers.
#pragma once
#include "client/signs_of_life.hpp"

namespace client {

class MultiClient final : public StreamRequester {
 public:
  // At least one node.
  MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known);

  // Each goes on to the next node when nothing was sent to this one, and with requests that only read also when no
  // answer came. So nothing is done twice. Nodes known as unreachable are asked last. One that still tells its version
  // when time is up passes calls on to others, of which one is silent: that ends the call.
  //
  // What only reads waits for a node only while that gives signs of life, and not for it alone where it takes long. It
  // fails at once while the remote is silent.
  Async<CollectedResponse> read(std::string path) override;
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override;
  Async<http::Response> call_streaming(std::string path) override;
  Async<std::shared_ptr<http::Stream>> open_websocket(std::string path) override;

 private:
  struct Choice {
    std::size_t node;
    bool doubtful = false;  // known as unreachable
  };

  template <class T>
  Async<T> ask(std::string path, bool reads, std::function<Async<T>(StreamRequester&)> question);
  template <class T>
  Async<T> while_hopeful(std::size_t node, std::optional<Choice> next, Clock::time_point start,
                         const std::function<Async<T>(StreamRequester&)>& question);
  std::optional<Choice> choose(const std::vector<bool>& tried, const std::set<std::string>& unreachable) const;
  void leave(std::size_t node);  // where requests have started
  Async<std::set<std::string>> unreachable() const;
  Async<void> report(std::size_t node, std::optional<std::string> failure) const;

  const std::shared_ptr<Reachability> known_;
  const std::shared_ptr<SignsOfLife> signs_;
  const std::vector<Node>& nodes_ = signs_->nodes;
  std::atomic<std::size_t> current_ = 0;  // where requests start, unless it is known as unreachable
};

}  // namespace client

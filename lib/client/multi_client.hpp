// The client of a remote as a whole: it turns to another node when one doesn't answer.
#pragma once
#include <atomic>
#include <set>

#include "async/shared.hpp"
#include "client/requester.hpp"

namespace client {

struct ClientError;

// What is known about one remote.
class Reachability {
 public:
  virtual ~Reachability() = default;

  // By all processes, of its nodes by their addresses. Both may block.
  virtual std::set<std::string> unreachable() = 0;
  // `failure` says why it isn't, where that is so.
  virtual void set_reachable(const std::string& host, const std::optional<std::string>& failure) = 0;

  // Some node has answered something.
  virtual void note_answer() = 0;
};

class MultiClient final : public StreamRequester {
 public:
  struct Node {
    std::string host;
    std::shared_ptr<StreamRequester> client;
  };

  // There must be a node.
  MultiClient(std::vector<Node> nodes, std::shared_ptr<Reachability> known);

  // Each goes on to the next node when nothing was sent to this one, and with requests that only read also when no
  // answer came. So nothing is done twice. Nodes known as unreachable are asked last. Who lets a request that only
  // reads wait must tell its version meanwhile. One that does so even when time is up passes calls on to others, of
  // which one is silent: that ends the call.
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
  Async<T> while_alive(std::size_t node, bool is_replaceable, Async<T> answer);
  std::optional<Choice> choose(const std::vector<bool>& tried, const std::set<std::string>& unreachable) const;
  Async<bool> tells_version(std::size_t node);  // all who ask at once share one answer
  Async<std::set<std::string>> unreachable() const;
  Async<void> report(std::size_t node, std::optional<std::string> failure) const;

  const std::vector<Node> nodes_;
  const std::shared_ptr<Reachability> known_;
  async::Shared versions_;
  std::atomic<std::size_t> current_ = 0;  // where requests start, unless it is known as unreachable
};

}  // namespace client

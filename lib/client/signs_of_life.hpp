// Which nodes of a remote are there. Each answer is a sign of life. Whoever waits for one has the node asked for its
// version meanwhile, once a second however many wait.
#pragma once
#include <atomic>
#include <mutex>
#include <set>

#include "client/client_error.hpp"
#include "client/requester.hpp"

namespace client {

using Clock = std::chrono::steady_clock;

struct Node {
  std::string host;
  std::shared_ptr<StreamRequester> client;
};

// What others know about the nodes of one remote, and are told. The first two functions may block.
class Reachability {
 public:
  virtual ~Reachability() = default;
  virtual std::set<std::string> unreachable() = 0;  // hosts that could not be reached when they were last tried

  // `failure` says why it isn't, where that is so.
  virtual void set_reachable(const std::string& host, const std::optional<std::string>& failure) = 0;

  // Some node has answered something.
  virtual void note_answer() = 0;
};

// Whether this error says that the node isn't there. One that refuses a call is.
bool node_failed(const ClientError& error);

// Asks for the version. Nothing where the node is there, otherwise what speaks against it.
Async<std::optional<ClientError>> find_failure(std::shared_ptr<StreamRequester> node);

class SignsOfLife : public std::enable_shared_from_this<SignsOfLife> {
 public:
  SignsOfLife(std::vector<Node> nodes, std::shared_ptr<Reachability> known)
      : nodes(std::move(nodes)), known_(std::move(known)), times_(this->nodes.size()) {}

  void note(std::size_t node);
  void look_for(std::size_t node, const async::Loop& loop);
  Clock::time_point last(std::size_t node) const { return times_[node].heard; }
  Clock::time_point last() const;  // of any node

  // The remote as a whole is silent until one of its nodes, which are all asked each second, gives a sign.
  void begin_silence(const ClientError& why);
  std::optional<ClientError> silence() const;  // with the last error

  const std::vector<Node> nodes;

 private:
  static Async<void> ask(std::shared_ptr<SignsOfLife> remote, std::size_t node);
  static Async<void> wait_for_end(std::weak_ptr<SignsOfLife> remote);

  const std::shared_ptr<Reachability> known_;
  struct Times {
    std::atomic<Clock::time_point> heard = Clock::time_point(), asked = Clock::time_point();
  };
  std::vector<Times> times_;
  mutable std::mutex mutex_;
  std::optional<ClientError> silence_;
};

}  // namespace client

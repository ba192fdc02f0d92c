// Who carries calls to a remote: the client of one node, or the one that knows all nodes.
#pragma once
#include <optional>

#include "client/answer_memory.hpp"
#include "http/message.hpp"

namespace client {

// Work on an answer longer than this leaves the event loop, so that other calls needn't wait for it.
inline constexpr std::size_t kLongAnswer = 256 << 10;

struct CollectedResponse {
  int status = 200;
  std::optional<std::string> content_type;
  std::string body;
  std::string url = {};                   // that answered, without its query
  std::vector<std::string> cookies = {};  // that it set, as "name=value"
  std::shared_ptr<AnswerMemory> memory = std::make_shared<AnswerMemory>();
};

class ApiRequester {
 public:
  virtual ~ApiRequester() = default;

  // `path` begins with a slash and may hold a query; `body` is JSON text. Returns what was answered with a status that
  // means success, and throws a ClientError otherwise. The requester must outlive the call.
  virtual Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) = 0;

  // The same for what changes nothing: such a call, and no other, may be given up early and made again elsewhere.
  // The client of one node tells in `latest` whether its answer still comes.
  virtual Async<CollectedResponse> read(std::string path, [[maybe_unused]] LatestPiece latest = no_piece_yet()) {
    return call("GET", std::move(path), {});
  }
};

// For reading that belongs to a change: it isn't given up as early as other reading.
class UnhurriedRequester final : public ApiRequester {
 public:
  explicit UnhurriedRequester(std::shared_ptr<ApiRequester> remote) : remote_(std::move(remote)) {}
  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override {
    return remote_->call(std::move(method), std::move(path), std::move(body));
  }

 private:
  const std::shared_ptr<ApiRequester> remote_;
};

// Who also carries what lasts longer than a call.
class StreamRequester : public ApiRequester {
 public:
  // Asks for a sequence of records; take the answer's body apart with http::JsonSeqRecords. How long each of them may
  // take is up to the caller.
  virtual Async<http::Response> call_streaming(std::string path) = 0;

  // A websocket, which lasts until either side ends it.
  virtual Async<std::shared_ptr<http::Stream>> open_websocket(std::string path) = 0;
};

}  // namespace client

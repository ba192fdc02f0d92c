// Bodies that a coroutine writes, and records in such bodies.
#pragma once
#include <functional>

#include "http/message.hpp"

namespace http {

// The writing end of a body.
class Sink {
 public:
  // Waits until the piece before this one was taken. Throws once nobody reads the body any more.
  Async<void> write(std::string piece);

 private:
  friend Body produced(std::function<Async<void>(Sink)> producer);
  struct Pipe;
  explicit Sink(std::shared_ptr<Pipe> pipe) : pipe_(std::move(pipe)) {}

  std::shared_ptr<Pipe> pipe_;
};

// A body that `producer` writes while it is read, at most one piece ahead. It starts with the first read, on the
// reader's loop; its error becomes the reader's.
Body produced(std::function<Async<void>(Sink)> producer);

// A record of a JSON text sequence ("application/json-seq"): {"data":…} or {"error":…} around a value that is JSON
// already.
std::string encode_json_seq_record(std::string_view member, std::string_view json);

// Takes such a sequence apart.
class JsonSeqRecords {
 public:
  explicit JsonSeqRecords(Body body) : body_(std::move(body)) {}
  Async<std::optional<std::string>> next();  // the JSON text of one record; nothing at the end

 private:
  Body body_;
  std::string arrived_;
  bool ended_ = false;
};

}  // namespace http

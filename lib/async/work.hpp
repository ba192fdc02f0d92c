// Work that somebody else on its loop may end:
//
//   async::Work answering;
//   answering.start(loop, answer(request));
//   …
//   answering.end();  // the client has gone
#pragma once
#include "async/async.hpp"

namespace async {

class Work {
 public:
  // `ended` gets the error that the work has ended with, or null.
  void start(const Loop& loop, Async<void> work, std::function<void(std::exception_ptr)> ended = {});

  // What the work waits for is cancelled, and it can wait for nothing more. It may have ended long ago.
  void end() const;

 private:
  struct Cancellation;
  std::weak_ptr<Cancellation> signal_;
};

}  // namespace async

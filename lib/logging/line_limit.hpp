// Nobody drowns out the others in a log: of what one party causes, so many lines a minute are written, and then their
// number.
#pragma once
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace logging {

class LineLimit {
 public:
  bool admits(const std::string& party);    // one more line; always where that is ""
  std::vector<std::string> begin_minute();  // lines that tell how many were left out

 private:
  std::mutex mutex_;
  std::map<std::string, std::size_t> lines_;  // of this minute, by party
};

}  // namespace logging

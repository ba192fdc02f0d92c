// Complaints about one piece of work, of which a remote may give cause for thousands. The log gets the first one, and
// how many there were.
//   logging::Complaints unreadable(logging::Level::kError);
//   for (…) unreadable.add([&] { return fmt::format("can't read {}", …); });
#pragma once
#include <string>

#include "logging/log.hpp"

namespace logging {

class Complaints {
 public:
  explicit Complaints(Level level = Level::kWarn) : level_(level) {}
  Complaints(const Complaints&) = delete;
  ~Complaints() {
    if (count_ == 1) log(level_, "{}", first_);
    if (count_ > 1) log(level_, "{} (and {} more like this)", first_, count_ - 1);
  }

  void add(auto&& make_message) {
    if (count_++ == 0) first_ = make_message();
  }

 private:
  const Level level_;
  std::size_t count_ = 0;
  std::string first_;
};

}  // namespace logging

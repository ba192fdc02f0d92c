// A set of names that all threads share, such as those of the remotes that were silent when they were asked last. As
// remotes may invent names of nodes, it is emptied when it has 100,000: what is forgotten is soon noted again.
#pragma once
#include <mutex>
#include <set>
#include <string>
#include <utility>

namespace server {

class SharedNames {
 public:
  bool contains(const std::string& name) const {
    std::lock_guard lock(mutex_);
    return names_.contains(name);
  }
  // Returns whether it is new.
  bool insert(const std::string& name) {
    std::lock_guard lock(mutex_);
    if (names_.size() >= 100'000) names_.clear();
    return names_.insert(name).second;
  }
  void erase(const std::string& name) {
    std::lock_guard lock(mutex_);
    names_.erase(name);
  }
  std::set<std::string> take() {
    std::lock_guard lock(mutex_);
    return std::exchange(names_, {});
  }

 private:
  mutable std::mutex mutex_;
  std::set<std::string> names_;
};

}  // namespace server

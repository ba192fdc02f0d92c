#include "auth-api/authenticator.hpp"

#include <map>
#include <mutex>

namespace auth_api {

// A quarter of the threads that ask servers, so that others' users can log in beside a silent one.
static async::Semaphore places_at(const std::string& server) {
  static std::mutex mutex;
  static std::map<std::string, async::Semaphore> places;
  const std::lock_guard lock(mutex);
  return places.try_emplace(server, 16).first->second;
}

Async<async::Semaphore::Permit> place_at(std::string server) {
  return async::with_time_limit(std::chrono::seconds(20), places_at(server).acquire());
}

}  // namespace auth_api

#include "auth-api/authenticator.hpp"

#include <map>
#include <mutex>

namespace auth_api {

// Half of the threads that one party gets for asking servers: beside a silent one, its others can still be asked.
static async::Semaphore places_at(const std::string& server) {
  static std::mutex mutex;
  static std::map<std::string, async::Semaphore> places;
  const std::lock_guard lock(mutex);
  return places.try_emplace(server, 8).first->second;
}

Async<async::Semaphore::Permit> place_at(std::string server) {
  return async::with_time_limit(std::chrono::seconds(20), places_at(server).acquire());
}

}  // namespace auth_api

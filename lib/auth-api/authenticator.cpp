#include "auth-api/authenticator.hpp"

#include <map>

namespace auth_api {

// A quarter of the threads that ask servers, so that others' users can log in beside a silent one.
static async::Semaphore places_at(const std::string& server) {
  constexpr std::size_t kOnEachLoop = 2;
  static thread_local std::map<std::string, async::Semaphore> places;
  return places.try_emplace(server, kOnEachLoop).first->second;
}

Async<async::Semaphore::Permit> place_at(std::string server) {
  return async::with_time_limit(std::chrono::seconds(20), places_at(server).acquire());
}

}  // namespace auth_api

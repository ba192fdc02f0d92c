#include "auth-api/authenticator.hpp"

#include <map>

namespace auth_api {

// A quarter of the threads that ask servers, so that others' users can log in beside a silent one.
static async::Semaphore places_at(const std::string& directory) {
  constexpr std::size_t kOnEachLoop = 2;
  static thread_local std::map<std::string, async::Semaphore> places;
  return places.try_emplace(directory, kOnEachLoop).first->second;
}

Async<async::Semaphore::Permit> place_at(std::string directory) {
  return async::with_time_limit(std::chrono::seconds(20), places_at(directory).acquire());
}

}  // namespace auth_api

#include "server/host/memory.hpp"

#include <cstdlib>
#include <malloc.h>
#include <mutex>
#include <thread>

namespace server {
namespace {

constexpr int kKeptAtEnd = 64 << 20;

// Each thread has an area of its own. Only when it frees something large there is the free end of that area looked at,
// which malloc_trim() leaves alone.
Async<void> release_end_of_area() {
  static std::mutex turn;
  const std::lock_guard guard(turn);
  mallopt(M_TRIM_THRESHOLD, 1 << 20);
  void* volatile something_large = std::malloc(100'000);
  std::free(something_large);
  mallopt(M_TRIM_THRESHOLD, kKeptAtEnd);
  co_return;
}

}  // namespace

void keep_freed_memory() {
  mallopt(M_ARENA_MAX, static_cast<int>(std::max(1u, std::thread::hardware_concurrency())));
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, kKeptAtEnd);
}

Async<void> release_freed_memory() {
  for (const async::Loop& loop : async::loops()) async::spawn(loop, release_end_of_area());
  return async::blocking([] { malloc_trim(0); });
}

}  // namespace server

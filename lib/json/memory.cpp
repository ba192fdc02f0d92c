/*
 * Tops up the reservation of a Memory by 64 KiB more than needed, so small uses seldom get here.
 */
#include "json/memory.hpp"

#include "text/error.hpp"

namespace json {

void Memory::reserve(std::size_t bytes) {
  constexpr std::size_t kMost = 256 << 20, kStep = 64 << 10;
  bytes += kStep;
  if (bytes > kMost - taken_) throw Error("what is read takes more than 256 MiB of memory");
  take(bytes);
  taken_ += bytes;
  reserved_ += bytes;
}

}  // namespace json

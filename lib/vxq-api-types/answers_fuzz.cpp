#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/guest_config.hpp"
#include "vxq-api-types/sdn.hpp"

using namespace vxq;

// As the answers of clusters are read; nothing if they can't be.
template <class T>
static std::optional<std::string> rewrite(std::string_view text) {
  try {
    return schema::write_json(schema::read_json<T>(text, true));
  } catch (const Error&) {
    return std::nullopt;
  }
}

template <class T>
static void check(std::string_view text) {
  const auto once = rewrite<T>(text);
  if (!once) return;
  const auto twice = rewrite<T>(*once);  // numbers that aren't finite are gone by then
  if (!twice || rewrite<T>(*twice) != twice) __builtin_trap();
}

// Whatever a cluster answers, what can be read of it is written so that it reads back the same.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const std::string_view text(data, size);
  check<QemuConfig>(text);
  check<std::vector<ClusterResource>>(text);
  check<ClusterJoinInfo>(text);
  check<SdnZone>(text);
  return 0;
}

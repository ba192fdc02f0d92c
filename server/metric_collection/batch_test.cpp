/*
 * Stores one batch twice, first under a file size limit that stands in for a full disk, then
 * without it, and reads the curves back to see that the second pass filled every gap.
 */
#include "server/metric_collection/batch.hpp"

#include <csignal>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include "sys/testing.hpp"
#include "text/testing.hpp"

namespace server::metric_collection {
namespace {

// A multiple of 60, so points a minute apart match the 60 s resolution read back below.
constexpr std::int64_t kNow = 1'700'000'400;

TEST(Batch, CompletesWhatAFullDiskHasRefused) {
  const sys::TemporaryDirectory directory("/dev/shm");
  metrics::SeriesStore series(directory, {}, {});
  series.open();
  const zek_config::Remote remote{.type = zek_config::RemoteType::vxq, .id = "east"};
  Batch points;
  for (const char* id : {"node/a", "node/b", "../bad"})
    for (int minute = 0; minute < 3; ++minute)
      points.push_back({.id = id,
                        .metric = "m",
                        .timestamp = kNow + 60 * minute,
                        .type = vxq::ClusterMetricsDataType("gauge"),
                        .value = minute + 1.0});
  const auto store = [&] { return store_batch(series, remote, points, kNow).newest; };

  // By default this signal ends the process; ignored, the write fails with error 27 instead.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit drops; keeping the hard one lets the old limit be set again.
  const rlimit full{80, before.rlim_max};  // room for two lines
  setrlimit(RLIMIT_FSIZE, &full);
  const std::string refused = outcome([&] { store(); });
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(refused, "unable to store the values of 2 series: File too large (os error 27)");
  EXPECT_EQ(store(), kNow + 120);
  for (const char* path : {"vxq/east/node/a/m", "vxq/east/node/b/m"}) {
    const auto curve = series.read_series(path, metrics::ConsolidationFunction::average, 60, kNow, kNow + 120);
    EXPECT_THAT(curve->data, testing::ElementsAre(1, 2, 3));
  }
}

}  // namespace
}  // namespace server::metric_collection

#include "dqz-api-types/metrics.hpp"

using namespace schema;
using namespace dqz;

static constexpr Fields kMetricDataPoint{field<&MetricDataPoint::id>("id"), field<&MetricDataPoint::metric>("metric"),
                                         field<&MetricDataPoint::timestamp>("timestamp"),
                                         field<&MetricDataPoint::type>("type"),
                                         field<&MetricDataPoint::value>("value")};
constinit const RecordOf<MetricDataPoint> MetricDataPoint::record{"MetricDataPoint", "", kMetricDataPoint};

static constexpr Fields kMetrics{field<&Metrics::data>("data")};
constinit const RecordOf<Metrics> Metrics::record{"Metrics", "", kMetrics};

/*
 * Connects the metric structs to the records by which they are read and written, without adding
 * descriptions, ranges or defaults.
 */
#include "dqz-api-types/metrics.hpp"

using namespace schema;
using namespace dqz;

constinit const RecordOf<MetricDataPoint> MetricDataPoint::record{
    members<&MetricDataPoint::id, &MetricDataPoint::metric, &MetricDataPoint::timestamp, &MetricDataPoint::type,
            &MetricDataPoint::value>};

static constexpr Fields kMetrics{field<&Metrics::data>()};
constinit const RecordOf<Metrics> Metrics::record{kMetrics};

// What a backup server measures.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace dqz {

using MetricDataType = schema::OpenEnum<"MetricDataType", "gauge", "counter", "derive">;

struct MetricDataPoint {
  std::string id, metric;
  std::int64_t timestamp;
  // Open enumeration: words outside the list are kept, so code that branches on the type needs a
  // case for unknown ones.
  MetricDataType type;
  double value;

  static const schema::RecordOf<MetricDataPoint> record;
};

struct Metrics {
  std::vector<MetricDataPoint> data;

  static const schema::RecordOf<Metrics> record;
};

}  // namespace dqz

// The guests and nodes that were busiest over a time, as the metric store and the last list of resources know them. No
// remote is asked.
#pragma once
#include "async/async.hpp"
#include "server/metric_collection/history.hpp"
#include "server/remotes/resources/scope.hpp"
#include "zek-api-types/resource_answers.hpp"

namespace server::metric_collection {

// Ten of each kind at most, the busiest last.
Async<zek::TopEntities> get_top_entities(Scope scope, RrdTimeframe timeframe);

}  // namespace server::metric_collection

#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router metric_collection;

}  // namespace api

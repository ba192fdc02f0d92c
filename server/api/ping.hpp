#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router ping, version;

}  // namespace api

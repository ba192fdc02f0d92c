#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router vxq_directory;

}  // namespace api

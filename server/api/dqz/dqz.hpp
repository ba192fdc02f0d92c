#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router dqz_directory;

}  // namespace api

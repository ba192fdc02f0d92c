#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router user_tokens;

}  // namespace api

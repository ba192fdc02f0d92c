#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router remote_updates;
extern const router::Router remote_apt;  // below a node of any remote

}  // namespace api

#pragma once
#include "router/router.hpp"

namespace api {

// Below a node of any remote.
extern const router::Router remote_termproxy, remote_vncwebsocket;

}  // namespace api

// Everything about the remotes, a source file for each branch.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router remotes, remote, metric_collection, remote_tasks, remote_updates;

// Below a node of any remote.
extern const router::Router remote_apt, remote_termproxy, remote_vncwebsocket;

}  // namespace api

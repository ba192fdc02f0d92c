// Settings of the console, a source file for each branch.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router config_branch, certificate_settings, notes, views;

}  // namespace api

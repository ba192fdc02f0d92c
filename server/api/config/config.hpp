// Settings of the console, a source file for each directory.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router config_directory, certificate_settings, notes, views;

}  // namespace api

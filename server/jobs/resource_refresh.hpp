// Keeps the stored resources of all remotes young, so that the first look at them in the morning needn't wait.
#pragma once
#include "async/async.hpp"

namespace server {

Async<void> refresh_resources();

}  // namespace server

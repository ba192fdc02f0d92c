// Keeps the stored resources of all remotes young, so that the first look at them in the morning needn't wait.
#pragma once

namespace server {

void start_resource_refresh();  // until a shutdown is requested

}  // namespace server

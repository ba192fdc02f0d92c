// Long answers of remotes come and go all the time. Whoever gives their memory back each time gets new pages that the
// system must clear first; whoever keeps it all, in dozens of areas, has hundreds of megabytes that nobody uses.
#pragma once
#include "async/async.hpp"

namespace server {

// First thing in a program: freed memory is kept for the next answer.
void keep_freed_memory();

// What was kept goes back to the system.
Async<void> release_freed_memory();

}  // namespace server

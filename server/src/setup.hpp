// What must exist before the daemons can serve; the privileged daemon makes it.
#pragma once

namespace server {

// All directories of the system. One that exists with another owner or mode is an error: an administrator must see to
// it.
void create_directories();

// Keys and certificate, where they are missing.
void run_setup_command();

}  // namespace server

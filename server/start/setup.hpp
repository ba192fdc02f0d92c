// What must exist before the daemons can serve; the privileged daemon makes it.
#pragma once

namespace server {

// All directories of the system. One that exists with another owner or mode is an error: an administrator must see to
// it.
void create_directories();

// The web interface brings this page; without it the API daemon would not start.
void keep_index_page_present();

// Keys and certificate, where they are missing.
void run_setup_command();

}  // namespace server

// The two system users that own the system's files, and the modes that go with them.
#pragma once
#include <optional>
#include <string>
#include <sys/types.h>

namespace sys {

struct SystemUser {
  std::string name;
  uid_t uid;
  gid_t gid;
};
SystemUser lookup_api_user();   // www-data: the API daemon runs as this user
gid_t lookup_api_group();       // www-data
SystemUser lookup_root_user();  // root: the privileged daemon does

// How a new file or directory is made. What is absent stays as the system makes it, but for the mode of files: 0644.
struct CreateOptions {
  std::optional<mode_t> mode;
  std::optional<uid_t> owner;
  std::optional<gid_t> group;
};

CreateOptions get_priv_create_options();               // 0600 root:root, for the privileged daemon only
CreateOptions get_api_create_options();                // 0640 www-data:www-data, for configuration
CreateOptions get_api_rw_create_options();             // 0660 www-data:www-data, for lock files
CreateOptions get_priv_api_readable_create_options();  // 0640 root:www-data, for what only root may change

}  // namespace sys

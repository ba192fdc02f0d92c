// The file that says which process a daemon is.
#pragma once
#include <string>
#include <sys/types.h>

namespace daemons {

// Where there is no room for a new file, the old one gets another content: a reload must not end the service.
void write_pid_file(const std::string& path, pid_t process);
pid_t read_pid_file(const std::string& path);

}  // namespace daemons

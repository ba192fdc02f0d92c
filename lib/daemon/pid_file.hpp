// The file that says which process a daemon is.
#pragma once
#include <string>
#include <sys/types.h>

namespace daemons {

void write_pid_file(const std::string& path, pid_t process);
pid_t read_pid_file(const std::string& path);

}  // namespace daemons

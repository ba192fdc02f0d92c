// Starts programs whose files the caller lays out. Who only wants a program's output takes command.hpp.
#pragma once
#include <spawn.h>
#include <string>
#include <vector>

namespace sys {

// The files that a program begins with, numbered from 0 in the order in which they are named. It gets no others.
class FirstFiles {
 public:
  FirstFiles() { posix_spawn_file_actions_init(&actions_); }
  FirstFiles(const FirstFiles&) = delete;
  ~FirstFiles() { posix_spawn_file_actions_destroy(&actions_); }

  void pass(int descriptor) { posix_spawn_file_actions_adddup2(&actions_, descriptor, count_++); }
  void open(const std::string& path, int flags) {
    posix_spawn_file_actions_addopen(&actions_, count_++, path.c_str(), flags, 0);
  }
  const posix_spawn_file_actions_t* and_no_others() {
    posix_spawn_file_actions_addclosefrom_np(&actions_, count_);
    return &actions_;
  }

 private:
  posix_spawn_file_actions_t actions_;
  int count_ = 0;
};

enum class Leads : short { kGroup = POSIX_SPAWN_SETPGROUP, kSession = POSIX_SPAWN_SETSID };

// The program stands first among its arguments, and leads a group or a session of its own. `environment` holds
// NAME=value, beside what this process has. Throws if it can't be started.
pid_t spawn(const std::vector<std::string>& arguments, const std::vector<std::string>& environment, FirstFiles& files,
            Leads leads);

// As logs and errors show it.
std::string printed(const std::vector<std::string>& arguments);

}  // namespace sys

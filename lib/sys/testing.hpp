// What tests with real files and processes need.
#pragma once
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "text/system_error.hpp"

namespace sys {

// An empty directory of its own, used like its path, and gone with all that is in it at the end.
class TemporaryDirectory : public std::filesystem::path {
 public:
  explicit TemporaryDirectory(const std::filesystem::path& above = std::filesystem::temp_directory_path()) {
    std::string pattern = above / "fleet-console-test-XXXXXX";
    if (!mkdtemp(pattern.data())) throw SystemError();
    assign(pattern);
  }
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  ~TemporaryDirectory() { remove_all(*this); }
};

// Runs the body in a process of its own, which ends with 0 unless the body throws.
pid_t start_process(auto&& body) {
  const pid_t child = fork();
  if (child != 0) return child;
  try {
    body();
  } catch (...) {
    _exit(1);
  }
  _exit(0);
}

inline int wait_for_process(pid_t child) {  // returns its wait status: 0 if all went well
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

inline int kill_process_after(std::chrono::microseconds time, pid_t child) {
  std::this_thread::sleep_for(time);
  kill(child, SIGKILL);
  return wait_for_process(child);
}

}  // namespace sys

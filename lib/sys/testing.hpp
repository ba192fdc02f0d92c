// What tests with real files need.
#pragma once
#include <cstdlib>
#include <filesystem>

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

}  // namespace sys

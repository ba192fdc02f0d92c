// Directories with a mode and owner of their own.
#pragma once
#include "sys/file.hpp"

namespace sys {

// Creates what is missing of the path and leaves alone what exists. True if the last directory is new.
bool create_path(const std::filesystem::path& path, const CreateOptions& above = {}, const CreateOptions& last = {});

// Creates one directory. An existing one must have the right owner; another mode is an error too with
// `fail_on_mismatch`, and is repaired without.
void create_directory_checked(const std::filesystem::path& path, const CreateOptions& options, bool fail_on_mismatch);

}  // namespace sys

// Failures of system calls: as exceptions, and in the two forms in which messages show them.
#pragma once
#include <cerrno>
#include <string>

#include "text/error.hpp"

struct SystemError : Error {
  explicit SystemError(int error_number = errno);  // "Permission denied (os error 13)"
  int code;
};

namespace text {

std::string system_error(int code);        // "Permission denied (os error 13)"
std::string named_system_error(int code);  // "EACCES: Permission denied"

}  // namespace text

// Where log lines end up outside of worker tasks.
#pragma once
#include <chrono>
#include <memory>
#include <string>

#include "logging/log.hpp"

namespace logging {

class Sink {
 public:
  virtual ~Sink() = default;
  virtual void write(Level level, const std::string& target, const std::string& message) = 0;  // never waits
  virtual void finish(std::chrono::milliseconds) {}  // gives what was written that much time to arrive
};

std::unique_ptr<Sink> open_journal(const char* socket);  // an Error says why there is none
std::unique_ptr<Sink> open_console();

// The module that a source file belongs to: lib/ldap/sync.cpp is quorvex_ldap::sync, server/api/resources.cpp is
// server::api::resources, a program is its own name.
std::string module_of(std::string_view source_file);

}  // namespace logging

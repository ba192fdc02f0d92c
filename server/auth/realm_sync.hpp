// Users of a directory, copied into the user configuration.
#pragma once
#include "identity/userid.hpp"
#include "zek-api-types/realms.hpp"

namespace auth {

struct RealmSync {
  std::string realm;
  zek::RealmType type;
  bool dry_run = false;
  std::optional<std::string> remove_vanished;  // where absent, the realm's own settings decide
  std::optional<bool> enable_new;
};

// Starts the worker task and returns its identifier. Blocks.
std::string start_realm_sync(RealmSync sync, const identity::Authid& caller);

}  // namespace auth

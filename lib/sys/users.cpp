#include "sys/users.hpp"

#include <pwd.h>
#include <unistd.h>
#include <vector>

#include "text/system_error.hpp"

namespace sys {
namespace {

std::optional<SystemUser> lookup(const char* name) {
  long suggested = sysconf(_SC_GETPW_R_SIZE_MAX);
  std::vector<char> buffer(suggested > 0 ? static_cast<std::size_t>(suggested) : 16384);
  passwd entry;
  passwd* found = nullptr;
  int error;
  while ((error = getpwnam_r(name, &entry, buffer.data(), buffer.size(), &found)) == ERANGE && buffer.size() < 1 << 20)
    buffer.resize(buffer.size() * 2);
  if (error) throw SystemError(error);
  if (!found) return std::nullopt;
  return SystemUser{name, entry.pw_uid, entry.pw_gid};
}

const SystemUser& api_user() {
  static const SystemUser user = lookup_api_user();
  return user;
}
const SystemUser& root_user() {
  static const SystemUser user = lookup_root_user();
  return user;
}

}  // namespace

SystemUser lookup_api_user() {
  if (auto user = lookup("www-data")) return *user;
  throw Error("Unable to lookup '{}' user.", "www-data");
}

SystemUser lookup_root_user() {
  if (auto user = lookup("root")) return *user;
  throw Error("Unable to lookup superuser.");
}

CreateOptions get_priv_create_options() { return {0600, root_user().uid, root_user().gid}; }
CreateOptions get_api_create_options() { return {0640, api_user().uid, api_user().gid}; }
CreateOptions get_api_rw_create_options() { return {0660, api_user().uid, api_user().gid}; }
CreateOptions get_priv_api_readable_create_options() { return {0640, root_user().uid, api_user().gid}; }

}  // namespace sys

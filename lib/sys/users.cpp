/*
 * Finds the numbers of the API user and of root in the system's user database and builds owners
 * and modes for new files from them. The lookup functions ask anew on each call and throw if the
 * entry is missing. The option functions go through api_user() and root_user(), which keep the
 * first answer until the process ends.
 */
#include "sys/users.hpp"

#include <grp.h>
#include <pwd.h>
#include <vector>

#include "text/system_error.hpp"

namespace sys {
namespace {

constexpr const char* kApiName = "www-data";

// The entry from getpwnam_r or getgrnam_r, of which only the numbers may be used: its texts are gone.
template <class Entry>
std::optional<Entry> lookup(int (*get)(const char*, Entry*, char*, std::size_t, Entry**), const char* name) {
  std::vector<char> buffer(16384);
  Entry entry;
  Entry* found = nullptr;
  int error;
  // ERANGE means that the buffer was too small. It doubles from 16 KiB up to 1 MiB; if that isn't
  // enough either, ERANGE is thrown.
  while ((error = get(name, &entry, buffer.data(), buffer.size(), &found)) == ERANGE && buffer.size() < 1 << 20)
    buffer.resize(buffer.size() * 2);
  if (error) throw SystemError(error);
  // A name that doesn't exist is no error for these calls: they return 0 and leave `found` null.
  return found ? std::optional(entry) : std::nullopt;
}

const SystemUser& api_user() {
  // Made by the first caller while other threads wait. If the lookup throws, nothing is kept and
  // the next call tries again.
  static const SystemUser user = lookup_api_user();
  return user;
}
const SystemUser& root_user() {
  static const SystemUser user = lookup_root_user();
  return user;
}

}  // namespace

SystemUser lookup_api_user() {
  if (auto user = lookup(getpwnam_r, kApiName)) return {kApiName, user->pw_uid, user->pw_gid};
  throw Error("Unable to lookup '{}' user.", kApiName);
}

gid_t lookup_api_group() {
  if (auto group = lookup(getgrnam_r, kApiName)) return group->gr_gid;
  throw Error("Unable to lookup '{}' group.", kApiName);
}

SystemUser lookup_root_user() {
  if (auto user = lookup(getpwnam_r, "root")) return {"root", user->pw_uid, user->pw_gid};
  throw Error("Unable to lookup superuser.");
}

CreateOptions get_priv_create_options() { return {0600, root_user().uid, root_user().gid}; }
CreateOptions get_api_create_options() { return {0640, api_user().uid, api_user().gid}; }
CreateOptions get_api_rw_create_options() { return {0660, api_user().uid, api_user().gid}; }
CreateOptions get_priv_api_readable_create_options() { return {0640, root_user().uid, api_user().gid}; }

}  // namespace sys

#include "server/auth/realm_sync.hpp"

#include "daemon/worker_task.hpp"
#include "logging/log.hpp"

namespace auth {

// Every kind of directory has its own way; users of an identity provider come by themselves.
static void run(const RealmSync& sync) {
  throw Error("cannot sync realm {} of type {}", sync.realm, schema::name_of(sync.type));
}

std::string start_realm_sync(RealmSync sync, const identity::Authid& caller) {
  daemons::NewTask task{.worker_type = "realm-sync", .worker_id = sync.realm, .auth_id = caller.to_string()};
  logging::info("starting realm sync for {}", sync.realm);
  return daemons::spawn_worker_thread(std::move(task),
                                      [sync = std::move(sync)](const daemons::WorkerTask&) { run(sync); });
}

}  // namespace auth

/*
 * Copies the users of LDAP and Active Directory realms into the user configuration, and keeps the
 * passwords with which realms log in to their servers. start_realm_sync() spawns a worker task, in
 * which prepare() makes a job from the realm's section, its password and the request. The task
 * then searches the directory and applies the entries to the configuration. Both steps that use
 * files run as blocking work.
 */
#include "server/auth/ldap.hpp"

#include "daemon/worker_task.hpp"
#include "logging/log.hpp"

namespace auth {
namespace {

using auth_api::Secret;
using zek::RealmType;

// Empty text is not valid JSON, so it is taken for a file without passwords before the parser sees
// it.
BindPasswords parse_passwords(std::string_view path, std::string_view text) {
  return text.empty() ? BindPasswords() : schema::read_secret_json<BindPasswords>(path, text);
}

std::string write_passwords(std::string_view, const BindPasswords& passwords) {
  return json::to_indented_text(passwords);
}

template <class Config>
ldap_client::UserSyncJob prepare(const RealmSync& sync, std::string_view kind) {
  // Config comes from the type in the request, but the settings are read anew when the task runs,
  // so a realm removed since the request ends in the error below.
  const Realms realms = domains_config.read().value;
  const auto* realm = realms.find<Config>(sync.realm);
  if (!realm) throw Error("unknown {} realm '{}'", kind, sync.realm);
  auto job = ldap_client::build_sync_job(*realm, ldap_client::connection_settings(*realm), sync.options);
  // The password is kept apart from the realm's section and has to be added here. Without an entry
  // the job gets an empty optional.
  job.connection.bind_password = get_bind_password(sync.realm);
  job.dry_run = sync.dry_run;
  return job;
}

// Users of an identity provider come by themselves.
ldap_client::UserSyncJob prepare(const RealmSync& sync) {
  if (sync.type == RealmType::ldap) return prepare<zek::LdapRealmConfig>(sync, "LDAP");
  if (sync.type == RealmType::ad) return prepare<zek::AdRealmConfig>(sync, "Active Directory");
  throw Error("cannot sync realm {} of type {}", sync.realm, schema::name_of(sync.type));
}

// Asks the server first, so that nobody waits for the files meanwhile.
Async<void> run(std::shared_ptr<const daemons::WorkerTask> task, RealmSync sync) {
  const auto job = co_await async::blocking([=] { return prepare(sync); });
  if (job.dry_run) logging::info("this is a DRY RUN - changes will not be persisted");
  const auto entries = co_await until_aborted(task, async::asking_server([=](std::stop_token asked) {
                                                return search_entries(job.connection, job.search, std::move(asked));
                                              }));
  // Reached only with the complete result of the search: if that throws, the task ends before any
  // entry is applied.
  co_await async::blocking([=] { execute_sync_job(job, entries); });
}

}  // namespace

constinit const config::ConfigFile<BindPasswords> bind_passwords{
    .path = "/etc/quorvex-fleet-console/access/ldap-passwords.json",
    .lock_path = "/etc/quorvex-fleet-console/access/.domains.lock",
    .codec = {parse_passwords, write_passwords},
    .preset = sys::get_priv_create_options};

std::optional<Secret> get_bind_password(const std::string& realm) {
  const BindPasswords passwords = bind_passwords.read().value;
  const auto found = passwords.find(realm);
  // A value that isn't a JSON string counts as no password, not as an error.
  if (found == passwords.end() || !found->second.is_string()) return {};
  return Secret(found->second.get<std::string>());
}

identity::Upid start_realm_sync(RealmSync sync, const identity::Authid& caller) {
  daemons::NewTask task{.worker_type = "realm-sync", .worker_id = sync.realm, .auth_id = caller.to_string()};
  logging::info("starting realm sync for {}", sync.realm);
  // The lambda takes sync over by move, so the log line and the task's worker_id have to use it
  // before. run() gets its own copy, which lives as long as the coroutine.
  return daemons::spawn_worker_task(std::move(task), [sync = std::move(sync)](auto own) { return run(own, sync); });
}

}  // namespace auth

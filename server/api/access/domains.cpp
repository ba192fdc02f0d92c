// The realms that users can log in to.
#include "access-control/user_info.hpp"
#include "server/api/access/access.hpp"
#include "server/api/access/account.hpp"
#include "server/auth/ldap.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek::BasicRealmInfo;
using zek::RealmType;

struct SyncRealm {
  std::string realm;
  bool dry_run = false;
  // This and enable_new stay unset when the client doesn't give them, and are handed to the sync
  // job that way.
  std::optional<zek::RemoveVanishedList> remove_vanished;
  std::optional<bool> enable_new;

  static constexpr RecordOptions options{.description = "Synchronize users of a given realm"};
  static constexpr auto fields() {
    return Fields{
        field<&SyncRealm::realm>(identity::kRealm),
        field<&SyncRealm::dry_run>("If set, do not create/delete anything", BooleanSchema{.default_value = false})
            .defaulted(),
        field<&SyncRealm::remove_vanished>(zek::kRemoveVanished),
        field<&SyncRealm::enable_new>("Enable newly synced users immediately")};
  }
};

// Starts with the two realms that are built in and appends the configured ones.
std::vector<BasicRealmInfo> list_domains(NoParameters, RpcEnvironment env) {
  std::vector<BasicRealmInfo> list{
      {.realm = "pam", .type = RealmType::pam, .comment = "Linux PAM standard authentication"},
      {.realm = "zek", .type = RealmType::zek, .comment = "Quorvex Fleet Console authentication"}};
  // The answer goes to callers who haven't logged in, so it uses the reading meant for them and
  // not domains_config, as sync_realm() does.
  const auto [realms, digest] = auth::realms_for_strangers();
  // An empty digest isn't passed on, so the attribute is then missing from the answer.
  if (!digest.empty()) env.set_result_attribute("digest", digest);
  for (const auto& [id, realm] : realms) {
    // Generic, because a realm is a variant: every type in it must have is_default and comment, or
    // this doesn't compile. The type is taken from the variant itself.
    auto add = [&](const auto& config) {
      list.push_back({id, auth::type_of(realm), config.is_default, config.comment});
    };
    std::visit(add, realm);
  }
  return list;
}

// Starts the sync as a job on behalf of the caller and returns the job's Upid.
identity::Upid sync_realm(SyncRealm parameters, RpcEnvironment env) {
  identity::Authid caller = access_control::caller_of(env);
  // Kept in a variable because the pointer found next leads into it.
  auth::Realms realms = auth::domains_config.read().value;
  const auth::Realm* realm = realms.find(parameters.realm);
  if (!realm) throw Error("unable to find realm {}", parameters.realm);
  // Only the start is wrapped, so the error for an unknown realm above keeps its own wording.
  try {
    return auth::start_realm_sync({.realm = parameters.realm,
                                   .type = auth::type_of(*realm),
                                   .dry_run = parameters.dry_run,
                                   .options = {parameters.remove_vanished, parameters.enable_new}},
                                  caller);
  } catch (const std::exception&) {
    throw Error("unable to start realm sync job on realm {} - {}", parameters.realm, chain(std::current_exception()));
  }
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_domains>(
    {.description = "Authentication domain/realm index.",
     .access = &world,
     .access_description =
         "Anyone can access this, because we need that list for the login box (before the user is authenticated)."});
// It creates and deletes users, so reading them is not enough.
static constexpr ApiMethod kSync = api_method<sync_realm>(
    {.description = "Synchronize users of a given realm", .access = &kMayEditUsers, .is_protected = true});

// Answers POST only, since a sync changes users.
static constexpr auto kBranches = branches({{"sync", &on_post<kSync>}});
static constexpr Router kRealm{.branches = kBranches};

// Whatever name follows in the path becomes the realm parameter: POST to domains/corp/sync fills
// SyncRealm::realm with "corp". A GET without a name lists the realms.
constinit const Router domains{.get = &kList, .match_all = {"realm", &kRealm}};

}  // namespace api

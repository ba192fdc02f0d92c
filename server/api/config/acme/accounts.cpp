// The console's accounts at authorities. Whatever speaks to an authority is a task.
#include "acme/accounts.hpp"

#include "access-control/user_info.hpp"
#include "acme/client.hpp"
#include "acme/directories.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "schema/secret.hpp"
#include "schema/text_members.hpp"
#include "server/api/config/acme/acme.hpp"
#include "server/api/nodes/host.hpp"
#include "sys/file.hpp"

using namespace router;
using namespace schema;
using acme::AcmeAccountFile;

namespace api {
namespace {

using Task = std::shared_ptr<const daemons::WorkerTask>;

constexpr Schema kAddress{
    StringSchema{.description = "E-Mail Address.", .min_length = 2, .max_length = 64, .format = &single_line_pattern}};
constexpr Schema kAddresses{ArraySchema{"Contact list.", &kAddress, {}, {}}};
// The contact is given as one text, whose parts are checked as a list: each address has to fit
// kAddress, with 2 to 64 characters on a single line.
constexpr StringSchema kContact{.description = "List of email addresses, comma separated.",
                                .format = PropertyStringFormat{&kAddresses}};
using Contact = ListText<std::string>;

// Serves both as an entry of the list and as the base of the parameters that name an account.
struct AccountName {
  std::string name;

  static constexpr RecordOptions options{.description =
                                             "An ACME Account entry.\n\nCurrently only contains a 'name' property."};
  static constexpr auto fields() { return Fields{field<&AccountName::name>(acme::kAccountName)}; }
};

// Holds only what may be shown of an account file. get_account moves these four members over, and
// anything else in the file stays behind.
struct AccountInfo {
  acme::AccountData account;
  std::string directory, location;
  std::optional<std::string> tos;

  static constexpr RecordOptions options{.description =
                                             "ACME Account information.\n\nThis is what we return via the API."};
  static constexpr auto fields() {
    return Fields{field<&AccountInfo::account>(),
                  field<&AccountInfo::directory>("The ACME directory URL the account was created at."),
                  field<&AccountInfo::location>("The account's own URL within the ACME directory."),
                  field<&AccountInfo::tos>("The ToS URL, if the user agreed to one.")};
  }
};

// Only the contact is required. Without a name the account is called default, and without a
// directory create_at_authority uses the default one.
struct Register {
  std::string name = "default";
  Contact contact;
  std::optional<std::string> directory, tos_url, eab_kid;
  std::optional<Secret> eab_hmac_key;

  // These parameters are spelled with underscores, such as eab_kid, where others have dashes, such
  // as max-age.
  static constexpr bool keeps_underscores = true;
  static constexpr RecordOptions options{.description = "ACME account registration properties."};
  static constexpr auto fields() {
    return Fields{field<&Register::name>(acme::kAccountName).defaulted(),
                  field<&Register::contact>(kContact),
                  field<&Register::directory>("The ACME Directory."),
                  field<&Register::tos_url>("URL of CA TermsOfService - setting this indicates agreement."),
                  field<&Register::eab_kid>("Key Identifier for External Account Binding."),
                  field<&Register::eab_hmac_key>("HMAC key for External Account Binding.")};
  }
};

struct UpdateAccount : AccountName {
  // If it is left out, the update asks the authority for no change.
  std::optional<Contact> contact;

  static constexpr auto fields() { return Fields{AccountName::fields(), field<&UpdateAccount::contact>(kContact)}; }
};

struct DeactivateAccount : AccountName {
  bool force = false;

  static constexpr auto fields() {
    constexpr BooleanSchema kForce{"Delete account data even if the server refuses to deactivate the account.", false};
    return Fields{AccountName::fields(), field<&DeactivateAccount::force>(kForce).defaulted()};
  }
};

// ACME wants contacts as URLs, not as bare addresses.
std::vector<std::string> contact_urls(const Contact& contact) {
  std::vector<std::string> urls;
  for (const std::string& address : contact) urls.push_back("mailto:" + address);
  return urls;
}

// Starts the work as a task in the caller's name. The methods return its id to the caller, who
// learns from the task whether the work succeeded.
identity::Upid start_task(const char* type, std::string name, const RpcEnvironment& env, daemons::TaskBody body) {
  return daemons::spawn_worker_task({type, std::move(name), access_control::caller_of(env).to_string()},
                                    std::move(body));
}

std::vector<AccountName> list_accounts(NoParameters, RpcEnvironment) {
  std::vector<AccountName> accounts;
  for (std::string& name : acme::list_acme_accounts()) accounts.push_back({std::move(name)});
  return accounts;
}

AccountInfo get_account(AccountName parameters, RpcEnvironment) {
  AcmeAccountFile file = acme::load_acme_account(parameters.name);
  // This belongs to the request that looks up an account and says nothing about the account
  // itself, so it isn't shown.
  file.account.onlyReturnExisting.reset();
  return {std::move(file.account), std::move(file.directoryUrl), std::move(file.location), std::move(file.tos)};
}

// The parameters are held by reference while this waits for the authority, so the caller must keep
// them alive until it is done.
Async<AcmeAccountFile> create_at_authority(const Register& wanted) {
  acme::AcmeClient client(wanted.directory.value_or(acme::kDefaultDirectory));
  std::optional<acme::AccountBinding> binding;
  // The key is dereferenced without a check: register_account has made sure that it is there
  // whenever the identifier is.
  if (wanted.eab_kid) binding = {*wanted.eab_kid, wanted.eab_hmac_key->reveal()};
  co_return co_await client.create_account(contact_urls(wanted.contact), wanted.tos_url, std::move(binding));
}

identity::Upid register_account(Register parameters, RpcEnvironment env) {
  // True if exactly one of the two is set: an identifier without a key compares true with false
  // and is refused.
  if (parameters.eab_kid.has_value() != parameters.eab_hmac_key.has_value())
    throw Error::http(400, "either both or none of 'eab_kid' and 'eab_hmac_key' have to be set.");
  // This and the other checks are made before the task starts, so that the caller gets the error
  // as the direct answer.
  if (acme::account_exists(parameters.name)) throw Error::http(400, "account {} already exists", parameters.name);
  if (sys::is_temporary_name(parameters.name))
    throw ParameterError("name", "temporary files have such names: the account would not last");
  return start_task("acme-register", parameters.name, env, [parameters](Task task) -> Async<void> {
    logging::info("Registering ACME account '{}'...", parameters.name);
    // The file is written only after the authority has answered. If it refuses, or the task is
    // aborted, no account file is left behind.
    const AcmeAccountFile account = co_await until_aborted(task, create_at_authority(parameters));
    co_await async::blocking([=] { acme::create_acme_account_file(parameters.name, account); });
    logging::info("Registration successful, account URL: {}", account.location);
  });
}

// Returns what the authority then knows of the account.
Async<acme::AccountData> change_at_authority(const AcmeAccountFile& account, std::string changes) {
  // The client is built from the stored account, so that the request is made as that account and
  // at its own authority.
  acme::AcmeClient client(account);
  co_return co_await client.update_account(std::move(changes));
}

identity::Upid update_account(UpdateAccount parameters, RpcEnvironment env) {
  return start_task("acme-update", parameters.name, env, [parameters](Task task) -> Async<void> {
    logging::info("Update ACME account '{}'...", parameters.name);
    AcmeAccountFile account = co_await async::blocking([=] { return acme::load_acme_account(parameters.name); });
    // Stays empty without a contact. The request then changes nothing, and its answer brings the
    // stored data up to date.
    std::string changes;
    if (parameters.contact)
      changes =
          write_json(std::map<std::string, std::vector<std::string>>{{"contact", contact_urls(*parameters.contact)}});
    // Only the account data are replaced by the answer. The directory, the location and the rest
    // stay as they were loaded.
    account.account = co_await until_aborted(task, change_at_authority(account, changes));
    co_await async::blocking([=] { acme::save_acme_account(parameters.name, account); });
    logging::info("Update ACME account '{}' successful", parameters.name);
  });
}

// Deactivates the account at the authority first and only then here. With force the second step
// follows even if the first has failed.
identity::Upid deactivate_account(DeactivateAccount parameters, RpcEnvironment env) {
  return start_task("acme-deactivate", parameters.name, env, [parameters](Task task) -> Async<void> {
    const std::string& name = parameters.name;
    logging::info("Deactivate ACME account '{}'...", name);
    AcmeAccountFile account = co_await async::blocking([=] { return acme::load_acme_account(name); });
    bool is_refused = false;
    try {
      account.account = co_await until_aborted(task, change_at_authority(account, R"({"status":"deactivated"})"));
    } catch (const std::exception& error) {
      // Force covers any failure at the authority, but not an abort: whoever stops the task wants
      // the account left as it is here.
      if (!parameters.force || task->abort_requested.is_set()) throw;
      logging::warn("error deactivating account {}, proceedeing anyway - {}", name, error.what());
      is_refused = true;
    }
    co_await async::blocking([=] {
      // After a failure there is no new data from the authority to save, and the account is only
      // marked. Otherwise the answer is saved first, under the name that is then marked.
      if (!is_refused) acme::save_acme_account(name, account);
      acme::mark_acme_account_deactivated(name);
    });
    logging::info("Deactivate ACME account '{}' successful", name);
  });
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_accounts>(
    {.description = "List ACME accounts.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kRegister = api_method<register_account>(
    {.description = "Register an ACME account.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kGet = api_method<get_account>({.description = "Return existing ACME account information.",
                                                           .access = &kMayModifyCertificates,
                                                           .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_account>(
    {.description = "Update an ACME account.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kDeactivate = api_method<deactivate_account>(
    {.description = "Deactivate an ACME account.", .access = &kMayModifyCertificates, .is_protected = true});

// Deleting an account over the API means deactivating it, which is why this verb starts a task
// too.
static constexpr Router kAccount{.get = &kGet, .put = &kUpdate, .del = &kDeactivate};
// The matched segment is called name, like the member of AccountName that the methods for one
// account take it from.
constinit const Router acme_accounts{.get = &kList, .post = &kRegister, .match_all = {"name", &kAccount}};

}  // namespace api

/*
 * Checks and changes passwords of host users through PAM. Each request opens a transaction of its
 * own, runs one or two PAM steps on it and closes it again in the destructor. While a step runs,
 * PAM calls back into `converse()`, which answers from the user name and password that the
 * transaction refers to. Results other than success become exceptions that name the PAM code.
 * Apart from that, one handle can be opened and kept for the life of the process.
 */
#include <array>
#include <cstdlib>
#include <cstring>
#include <security/pam_appl.h>
#include <span>

#include "auth-api/authenticator.hpp"
#include "logging/log.hpp"
#include "sys/blocking.hpp"

namespace auth_api {
namespace {

constexpr const char* kService = "zek-auth";

// The position is the PAM result code, so the order must stay: 7, for one, is AUTH_ERR.
constexpr std::array<std::string_view, 32> kResults{"SUCCESS",
                                                    "OPEN_ERR",
                                                    "SYMBOL_ERR",
                                                    "SERVICE_ERR",
                                                    "SYSTEM_ERR",
                                                    "BUF_ERR",
                                                    "PERM_DENIED",
                                                    "AUTH_ERR",
                                                    "CRED_INSUFFICIENT",
                                                    "AUTHINFO_UNAVAIL",
                                                    "USER_UNKNOWN",
                                                    "MAXTRIES",
                                                    "NEW_AUTHTOK_REQD",
                                                    "ACCT_EXPIRED",
                                                    "SESSION_ERR",
                                                    "CRED_UNAVAIL",
                                                    "CRED_EXPIRED",
                                                    "CRED_ERR",
                                                    "NO_MODULE_DATA",
                                                    "CONV_ERR",
                                                    "AUTHTOK_ERR",
                                                    "AUTHTOK_RECOVERY_ERR",
                                                    "AUTHTOK_LOCK_BUSY",
                                                    "AUTHTOK_DISABLE_AGING",
                                                    "TRY_AGAIN",
                                                    "IGNORE",
                                                    "ABORT",
                                                    "AUTHTOK_EXPIRED",
                                                    "MODULE_UNKNOWN",
                                                    "BAD_ITEM",
                                                    "CONV_AGAIN",
                                                    "INCOMPLETE"};

void check(int result, std::string_view failure) {
  if (result == PAM_SUCCESS) return;
  // An unknown code would index past the table, so it is reported as SYSTEM_ERR (4). A known one
  // such as 7 gives "authentication error - AUTH_ERR (7)".
  if (result < 0 || result >= static_cast<int>(kResults.size())) result = PAM_SYSTEM_ERR;
  throw Error("{} - {} ({})", failure, kResults[static_cast<std::size_t>(result)], result);
}

// Refers to the caller's strings without copying them, so they must outlive the transaction.
struct Answers {
  const std::string& user;
  const std::string& password;
};

// Answers the questions of the modules. PAM frees the answers, so they come from malloc().
int converse(int count, const pam_message** messages, pam_response** responses, void* data) {
  // A negative count would turn into a huge size below.
  if (count <= 0) return PAM_CONV_ERR;
  const auto& answers = *static_cast<const Answers*>(data);
  // calloc() sets all to zero: messages that want no answer keep a null one, and the cleanup can
  // free each entry, whether it was filled or not.
  std::span<pam_response> out(static_cast<pam_response*>(calloc(static_cast<std::size_t>(count), sizeof(pam_response))),
                              static_cast<std::size_t>(count));
  bool complete = out.data() != nullptr;
  for (std::size_t i = 0; complete && i < out.size(); ++i) {
    const pam_message& message = *messages[i];
    if (message.msg_style == PAM_PROMPT_ECHO_OFF || message.msg_style == PAM_PROMPT_ECHO_ON) {
      // The prompt's style alone decides: hidden input gets the password, visible input the user
      // name. When a password is changed, each hidden prompt therefore gets the new one, a request
      // to repeat it included.
      out[i].resp = strdup((message.msg_style == PAM_PROMPT_ECHO_OFF ? answers.password : answers.user).c_str());
      complete = out[i].resp != nullptr;
    } else if (message.msg_style == PAM_TEXT_INFO) {
      logging::info("pam message: {}", message.msg);
    } else {
      logging::error("pam error: {}", message.msg);
    }
  }
  // PAM takes over the array and its strings just in this case. Otherwise they are still ours and
  // are freed below, and `responses` stays untouched.
  if (complete) {
    *responses = out.data();
    return PAM_SUCCESS;
  }
  logging::error("error conversing with pam - failed to allocate response");
  if (out.data())
    for (pam_response& response : out) free(response.resp);
  free(out.data());
  return PAM_ABORT;
}

// Modules ask for a pause after a wrong password. The API makes one of its own, which holds no thread.
void no_pause(int, unsigned, void*) {}

// Owns one PAM handle from pam_start() to pam_end().
class Transaction {
 public:
  Transaction(const std::string& user, const Secret& password, const ClientIp& client)
      : answers_{user, password.reveal()} {
    sys::about_to_do(sys::Duty::kPasswords, "asking PAM about", user);
    check(pam_start(kService, user.c_str(), &conversation_, &handle_), "error opening pam");
    pam_set_item(handle_, PAM_FAIL_DELAY, reinterpret_cast<const void*>(&no_pause));
    if (!client) return;
    int result = pam_set_item(handle_, PAM_RHOST, client->c_str());
    // A constructor that throws gets no destructor call, so the handle must be closed here before
    // check() throws.
    if (result != PAM_SUCCESS) pam_end(handle_, PAM_SUCCESS);
    check(result, "error setting PAM_RHOST");
  }
  // A copy would close the same handle twice, and its conversation would point to the answers of
  // the first object.
  Transaction(const Transaction&) = delete;
  // PAM passes the last status on to the cleanup functions of its modules, so they learn how it
  // ended.
  ~Transaction() { pam_end(handle_, status_); }

  void call(int (*step)(pam_handle_t*, int), std::string_view failure, int flags = 0) {
    // Stored before the check, so that the destructor has it even when this throws.
    status_ = step(handle_, flags);
    check(status_, failure);
  }

 private:
  Answers answers_;
  // PAM gets the address of `answers_` with each call of converse(), so the object must stay where
  // it is while the handle is open.
  pam_conv conversation_{converse, &answers_};
  pam_handle_t* handle_ = nullptr;
  int status_ = PAM_SUCCESS;
};

class PamAuthenticator : public Authenticator {
  void authenticate_user(const std::string& user, const Secret& password, const ClientIp& client) override {
    Transaction transaction(user, password, client);
    // The flag refuses accounts that have an empty password. A failure throws, so the account is
    // looked at just for those who have proved who they are.
    transaction.call(pam_authenticate, "authentication error", PAM_DISALLOW_NULL_AUTHTOK);
    transaction.call(pam_acct_mgmt, "authentication error");  // the password of an expired account is still right
  }
  PasswordChange prepare_password(const std::string& user, const Secret& password, const ClientIp& client) override {
    // The temporary transaction ends with this statement, so PAM is closed before the return. By
    // then the password is in force, and the empty function tells the caller that nothing is left
    // to add to the change.
    Transaction(user, password, client).call(pam_chauthtok, "error changing auth token");
    return {};
  }
};

}  // namespace

std::unique_ptr<Authenticator> pam_authenticator() { return std::make_unique<PamAuthenticator>(); }

void keep_pam_modules() {
  // There are no answers to point to: no step is run on this handle, so no module asks anything.
  static const pam_conv no_questions{converse, nullptr};
  // Never given to pam_end(), which would let go of the modules that pam_start() loaded. Later
  // transactions find them still in memory.
  static pam_handle_t* open_for_good = nullptr;
  try {
    check(pam_start(kService, "root", &no_questions, &open_for_good), "error opening pam");
  } catch (const Error& error) {  // other realms don't need it
    logging::error("{}", error.message());
  }
}

}  // namespace auth_api

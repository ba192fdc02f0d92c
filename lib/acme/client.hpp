// One conversation with an authority for certificates: signed requests with nonces, one after the other.
//   AcmeClient client(account);
//   AcmeOrder order = co_await client.place_order({"console.example.org"});
#pragma once
#include "acme/accounts.hpp"
#include "http/client.hpp"
#include "keys/key.hpp"

namespace acme {

struct AcmeOrder {
  std::string url;
  OrderData data;
};

// How the authority knows its customer: by an identifier and a secret that it gave him.
struct AccountBinding {
  std::string key_id;
  std::string hmac_key;  // base64, of either alphabet
};

class AcmeClient {
 public:
  explicit AcmeClient(std::string directory_url);
  explicit AcmeClient(const AcmeAccountFile& account);  // for all that needs an account

  Async<DirectoryData> fetch_directory();  // once; then it is known

  // With a new key. The terms of service count as agreed to when their URL is given.
  Async<AcmeAccountFile> create_account(std::vector<std::string> contact, std::optional<std::string> tos_url,
                                        std::optional<AccountBinding> binding);
  Async<AccountData> update_account(std::string changes);  // JSON text; without any, the account is only read

  Async<AcmeOrder> place_order(std::vector<std::string> names);
  Async<OrderData> fetch_order(std::string url);
  Async<Authorization> fetch_authorization(std::string url);
  Async<void> trigger_challenge(std::string url);
  Async<void> finalize_order(std::string url, std::string request);  // in DER
  Async<std::string> download_certificate(std::string url);          // the chain in PEM
  Async<void> revoke_certificate(std::string certificate);           // in DER; fine if it was

  // What proves that a challenge was set up for this account.
  std::string key_authorization(std::string_view token) const;
  std::string dns_01_txt_value(std::string_view token) const;

 private:
  struct Account {
    std::string url;
    keys::Key key;
  };
  struct Answer {
    std::string body;
    std::optional<std::string> location;
  };

  const Account& account() const;
  // `purpose` is for messages: "unable to PURPOSE at URL: …".
  Async<Answer> exchange(const char* purpose, http::Request request, std::vector<int> accepted);
  Async<std::string> next_nonce();
  Async<Answer> post(const char* purpose, std::string url, std::string payload, int accepted = 200);

  http::SimpleHttpClient http_;
  std::string directory_url_;
  std::optional<DirectoryData> directory_;
  std::optional<std::string> nonce_;
  std::optional<Account> account_;
};

}  // namespace acme

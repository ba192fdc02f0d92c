// The accounts at authorities for certificates: a file each, with its private key, which only root reads.
#pragma once
#include <filesystem>

#include "acme/records.hpp"
#include "schema/formats.hpp"

namespace acme {

inline constexpr const char* kDirectory = "/etc/quorvex-fleet-console/acme";
inline constexpr const char* kAccountsDirectory = "/etc/quorvex-fleet-console/acme/accounts";

struct AcmeAccountFile {
  std::string location;  // the account's URL at the authority
  AccountData account;
  std::string key;  // PEM
  std::optional<std::string> tos;
  std::optional<bool> debug;
  std::string directoryUrl;

  static constexpr auto fields() {
    return schema::members<&AcmeAccountFile::location, &AcmeAccountFile::account, &AcmeAccountFile::key,
                           &AcmeAccountFile::tos, &AcmeAccountFile::debug, &AcmeAccountFile::directoryUrl>;
  }
};

inline constexpr schema::StringSchema kAccountName{.description = "ACME account name.",
                                                   .format = &schema::identifier_pattern};

// All of these block.
std::vector<std::string> list_acme_accounts();
bool account_exists(const std::string& name);
AcmeAccountFile load_acme_account(const std::string& name);
void create_acme_account_file(const std::string& name, const AcmeAccountFile& account);  // unless there is one
void save_acme_account(const std::string& name, const AcmeAccountFile& account);

// Its file stays under another name, and its own is free again.
void mark_acme_account_deactivated(const std::string& name);

}  // namespace acme

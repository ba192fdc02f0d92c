// A connection to one directory server. libldap speaks the protocol; TLS and the time limits are our own, since those
// of libldap neither cover a handshake nor tell what was wrong with it.
#pragma once
#include <memory>
#include <vector>

#include "ldap/transport.hpp"
#include "schema/secret.hpp"
#include "zek-api-types/directory_realms.hpp"

struct ldap;  // which is why this library's namespace has another name

namespace directory {

using schema::Secret;
using zek::LdapConnectionType;

struct LdapConnectionSettings {
  std::vector<std::string> servers;  // in the order in which they are tried
  std::optional<std::uint16_t> port;
  LdapConnectionType mode = LdapConnectionType::ldap;
  bool verify = false;                // the server's certificate
  std::optional<std::string> capath;  // a certificate to trust as well, or a directory with all that are trusted
  std::string base_dn, user_attr;
  std::optional<std::string> bind_dn;
  std::optional<Secret> bind_password;
  std::chrono::milliseconds answer_time = std::chrono::minutes(1);  // for each question
};

struct DirectoryEntry {
  std::string dn;
  std::vector<std::pair<std::string, std::vector<std::string>>> attributes;  // texts only

  // Null where it has none. Directories make no difference between "mail" and "Mail".
  const std::vector<std::string>* values_of(std::string_view attribute) const;
};

struct SearchRequest {
  std::string base;
  bool whole_subtree = true;  // or the base alone
  std::string filter = "(objectClass=*)";
  std::vector<std::string> attributes;
};

// The server's own answer to something that it didn't do.
struct Refusal : Error {
  using Error::Error;
};

class Connection {
 public:
  Connection(const LdapConnectionSettings& settings, const std::string& server);

  void bind(const std::string& dn, const Secret& password);
  std::vector<DirectoryEntry> search(const SearchRequest& request);  // all entries or none

 private:
  struct Unbind {
    void operator()(struct ldap* handle) const;
  };

  void check(int result);

  const std::chrono::milliseconds answer_time_;
  Transport transport_;
  std::unique_ptr<struct ldap, Unbind> handle_;
};

}  // namespace directory

// A connection to one LDAP server. libldap speaks the protocol; TLS and the time limits are our own, since those
// of libldap neither cover a handshake nor tell what was wrong with it.
#pragma once
#include <memory>
#include <vector>

#include "ldap/transport.hpp"
#include "schema/secret.hpp"
#include "zek-api-types/ldap_realms.hpp"

struct ldap;  // which is why this library's namespace has another name

namespace ldap_client {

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
  std::chrono::milliseconds time_limit = std::chrono::minutes(1);  // for all that a login or a search asks
};

struct LdapEntry {
  std::string dn;
  std::vector<std::pair<std::string, std::vector<std::string>>> attributes;  // texts only

  // Null where it has none. Servers make no difference between "mail" and "Mail".
  const std::vector<std::string>* values_of(std::string_view attribute) const;
  std::vector<std::string> values_in_dn() const;
};

struct SearchRequest {
  std::string base;
  bool whole_subtree = true;  // or the base alone
  std::string filter = "(objectClass=*)";
  std::vector<std::string> attributes;
  std::size_t most_bytes = 8 << 20;  // of memory for all entries
};

// The server's own answer to something that it didn't do.
struct Refusal : Error {
  using Error::Error;
};

class Connection {
 public:
  // Everything asked here ends at the deadline, or when `asked` is told to stop. The first answer must come within the
  // time for connecting, or until `first_answer`.
  Connection(const LdapConnectionSettings& settings, const std::string& server, Transport::Clock::time_point deadline,
             std::stop_token asked, Transport::Clock::time_point first_answer);
  bool has_answered() const { return !transport_.once_heard; }

  void bind(const std::string& dn, const Secret& password);
  std::vector<LdapEntry> search(const SearchRequest& request);  // all entries or none

 private:
  struct Unbind {
    void operator()(struct ldap* handle) const;
  };

  void check(int result);
  // Returns where the next page begins; empty after the last one.
  std::string read_page(int question, std::vector<LdapEntry>& entries, std::size_t& room);

  Transport transport_;
  std::unique_ptr<struct ldap, Unbind> handle_;
};

}  // namespace ldap_client

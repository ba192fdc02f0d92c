// Realms, API tokens and rights on a backup server.
#pragma once
#include "identity/userid.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace dqz {

using RealmType = schema::OpenEnum<"RealmType", "pam", "dqz", "openid", "ldap", "ad">;

struct BasicRealmInfo {
  std::string realm;
  RealmType type;
  std::optional<bool> is_default;
  std::optional<std::string> comment;

  static const schema::RecordOf<BasicRealmInfo> record;
};

struct DqzTokenCreateParams {
  std::optional<std::string> comment;
  std::optional<bool> enable;
  std::optional<std::int64_t> expire;

  static const schema::RecordOf<DqzTokenCreateParams> record;
};

struct CreateTokenResponse {
  std::string tokenid;
  std::string value;  // the secret: never log it

  static const schema::RecordOf<CreateTokenResponse> record;
};

struct DqzAclUpdateParams {
  std::string path;
  identity::Authid auth_id;
  std::string role;
  bool propagate;

  static const schema::RecordOf<DqzAclUpdateParams> record;
};

// Lets its holder open the terminal that the server has started.
struct NodeShellTicket {
  std::uint16_t port;
  std::string ticket, upid;
  identity::Authid user;

  static const schema::RecordOf<NodeShellTicket> record;
};

}  // namespace dqz

// Realms and API tokens of hypervisor clusters.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

struct ListRealm {
  std::optional<std::string> comment;
  std::string realm;
  std::optional<ListRealmTfa> tfa;
  std::string type;

  static const schema::RecordOf<ListRealm> record;
};

struct CreateUserToken {
  std::optional<std::string> comment;
  std::optional<std::uint64_t> expire;
  std::optional<bool> privsep;

  static const schema::RecordOf<CreateUserToken> record;
};

using CreateTokenResponseInfo = CreateUserToken;  // as the cluster made it

struct CreateTokenResponse {
  std::string full_tokenid;
  CreateTokenResponseInfo info;
  std::string value;  // the secret: never log it

  static const schema::RecordOf<CreateTokenResponse> record;
};

}  // namespace vxq

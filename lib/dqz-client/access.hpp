// Who may use a backup server.
#pragma once
#include "dqz-api-types/access.hpp"
#include "dqz-client/client.hpp"

namespace dqz {

inline constexpr Call<std::vector<BasicRealmInfo>()> list_dqz_realms{"GET access/domains"};
inline constexpr Call<CreateTokenResponse(std::string, std::string, DqzTokenCreateParams)> create_dqz_token{
    "POST access/users/{userid}/token/{tokenid}"};
inline constexpr Call<void(std::string, std::string)> delete_dqz_token{"DELETE access/users/{userid}/token/{tokenid}"};
inline constexpr Call<void(DqzAclUpdateParams)> update_dqz_acl{"PUT access/acl"};

}  // namespace dqz

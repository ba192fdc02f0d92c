#include "vxq-api-types/access.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kListRealm{field<&ListRealm::comment>("comment", "A comment."),
                                   field<&ListRealm::realm>("realm", "The realm's name."),
                                   field<&ListRealm::tfa>("tfa", "Two-factor authentication that the realm asks for."),
                                   field<&ListRealm::type>("type", "Kind of the realm.")};
constinit const RecordOf<ListRealm> ListRealm::record{"ListRealm", "Object.", kListRealm, {.lenient = true}};

static constexpr Fields kCreateUserToken{field<&CreateUserToken::comment>("comment"),
                                         field<&CreateUserToken::expire>("expire"),
                                         field<&CreateUserToken::privsep>("privsep")};
constinit const RecordOf<CreateUserToken> CreateUserToken::record{
    "CreateUserToken", "", kCreateUserToken, {.lenient = true}};

static constexpr Fields kCreateTokenResponse{field<&CreateTokenResponse::full_tokenid>("full-tokenid"),
                                             field<&CreateTokenResponse::info>("info"),
                                             field<&CreateTokenResponse::value>("value")};
constinit const RecordOf<CreateTokenResponse> CreateTokenResponse::record{
    "CreateTokenResponse", "", kCreateTokenResponse, {.lenient = true}};

/*
 * Binds the members of three API types to their JSON fields, in static records that constinit has
 * built before any code runs.
 */
#include "vxq-api-types/access.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kListRealm{field<&ListRealm::comment>("A comment."),
                                   field<&ListRealm::realm>("The realm's name."),
                                   field<&ListRealm::tfa>("Two-factor authentication that the realm asks for."),
                                   field<&ListRealm::type>("Kind of the realm.")};
constinit const RecordOf<ListRealm> ListRealm::record{kListRealm};

constinit const RecordOf<CreateUserToken> CreateUserToken::record{
    members<&CreateUserToken::comment, &CreateUserToken::expire, &CreateUserToken::privsep>};

// The secret in value is a field like the others, so writing this record as JSON writes the secret
// too.
constinit const RecordOf<CreateTokenResponse> CreateTokenResponse::record{
    members<&CreateTokenResponse::full_tokenid, &CreateTokenResponse::info, &CreateTokenResponse::value>};

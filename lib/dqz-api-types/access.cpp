#include "dqz-api-types/access.hpp"

using namespace schema;
using namespace dqz;

static constexpr Fields kBasicRealmInfo{
    field<&BasicRealmInfo::realm>("realm", "Realm name.",
                                  StringSchema{.min_length = 2, .max_length = 32, .format = &identifier_pattern}),
    field<&BasicRealmInfo::type>("type", "type of the realm"),
    field<&BasicRealmInfo::is_default>("default", "True if it is the default realm",
                                       BooleanSchema{.default_value = false}),
    field<&BasicRealmInfo::comment>("comment", "Comment.",
                                    StringSchema{.max_length = 128, .format = &single_line_pattern})};
constinit const RecordOf<BasicRealmInfo> BasicRealmInfo::record{"BasicRealmInfo", "Basic Information about a realm",
                                                                kBasicRealmInfo};

static constexpr Fields kDqzTokenCreateParams{field<&DqzTokenCreateParams::comment>("comment"),
                                              field<&DqzTokenCreateParams::enable>("enable"),
                                              field<&DqzTokenCreateParams::expire>("expire")};
constinit const RecordOf<DqzTokenCreateParams> DqzTokenCreateParams::record{"DqzTokenCreateParams", "",
                                                                            kDqzTokenCreateParams};

static constexpr Fields kCreateTokenResponse{field<&CreateTokenResponse::tokenid>("tokenid"),
                                             field<&CreateTokenResponse::value>("value")};
constinit const RecordOf<CreateTokenResponse> CreateTokenResponse::record{"CreateTokenResponse", "",
                                                                          kCreateTokenResponse};

static constexpr Fields kDqzAclUpdateParams{
    field<&DqzAclUpdateParams::path>("path"), field<&DqzAclUpdateParams::auth_id>("auth-id"),
    field<&DqzAclUpdateParams::role>("role"), field<&DqzAclUpdateParams::propagate>("propagate")};
constinit const RecordOf<DqzAclUpdateParams> DqzAclUpdateParams::record{"DqzAclUpdateParams", "", kDqzAclUpdateParams};

static constexpr Fields kNodeShellTicket{field<&NodeShellTicket::port>("port"),
                                         field<&NodeShellTicket::ticket>("ticket"),
                                         field<&NodeShellTicket::upid>("upid"), field<&NodeShellTicket::user>("user")};
constinit const RecordOf<NodeShellTicket> NodeShellTicket::record{"NodeShellTicket", "", kNodeShellTicket};

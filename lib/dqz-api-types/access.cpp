/*
 * Describes the fields of API types for access control, so that generic code can work with them.
 * Each type has one constant record, made from pointers to its members; only the realm's fields
 * add descriptions and limits here.
 */
#include "dqz-api-types/access.hpp"

using namespace schema;
using namespace dqz;

// A realm's name has 2 to 32 characters. "default" is a keyword in C++, so the member is called
// is_default and gets its outside name from named().
static constexpr Fields kBasicRealmInfo{
    field<&BasicRealmInfo::realm>("Realm name.",
                                  StringSchema{.min_length = 2, .max_length = 32, .format = &identifier_pattern}),
    field<&BasicRealmInfo::type>("type of the realm"),
    field<&BasicRealmInfo::is_default>("True if it is the default realm", BooleanSchema{.default_value = false})
        .named("default"),
    field<&BasicRealmInfo::comment>("Comment.", StringSchema{.max_length = 128, .format = &single_line_pattern})};
// constinit makes the compiler refuse a record that would need code at start-up, so static objects
// elsewhere can use it in whatever order they are initialized.
constinit const RecordOf<BasicRealmInfo> BasicRealmInfo::record{kBasicRealmInfo,
                                                                {.description = "Basic Information about a realm"}};

constinit const RecordOf<DqzTokenCreateParams> DqzTokenCreateParams::record{
    members<&DqzTokenCreateParams::comment, &DqzTokenCreateParams::enable, &DqzTokenCreateParams::expire>};

constinit const RecordOf<CreateTokenResponse> CreateTokenResponse::record{
    members<&CreateTokenResponse::tokenid, &CreateTokenResponse::value>};

constinit const RecordOf<DqzAclUpdateParams> DqzAclUpdateParams::record{
    members<&DqzAclUpdateParams::path, &DqzAclUpdateParams::auth_id, &DqzAclUpdateParams::role,
            &DqzAclUpdateParams::propagate>};

constinit const RecordOf<NodeShellTicket> NodeShellTicket::record{
    members<&NodeShellTicket::port, &NodeShellTicket::ticket, &NodeShellTicket::upid, &NodeShellTicket::user>};

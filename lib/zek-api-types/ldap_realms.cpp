/*
 * Builds the field tables for the two option sets that LDAP realms hold as property strings, and
 * attaches each table to its record. The records are constinit, so they are ready before any
 * dynamic initialization, and other tables can refer to their schemas by address.
 */
#include "zek-api-types/ldap_realms.hpp"

using namespace schema;

namespace zek {
namespace {

constexpr Fields kAttributes{
    field<&SyncAttributes::email>("Name of the LDAP attribute containing the user's email address"),
    field<&SyncAttributes::firstname>("Name of the LDAP attribute containing the user's first name"),
    field<&SyncAttributes::lastname>("Name of the LDAP attribute containing the user's last name")};

// remove_vanished takes its whole schema from kRemoveVanished, description included.
constexpr Fields kDefaults{field<&SyncDefaultsOptions::enable_new>("Enable new users after sync"),
                           field<&SyncDefaultsOptions::remove_vanished>(kRemoveVanished)};

}  // namespace

constinit const RecordOf<SyncAttributes> SyncAttributes::record{
    kAttributes, {.description = "Determine which LDAP attributes should be synced to which user attributes"}};
constinit const RecordOf<SyncDefaultsOptions> SyncDefaultsOptions::record{
    kDefaults, {.description = "Default options for LDAP synchronization runs"}};

}  // namespace zek

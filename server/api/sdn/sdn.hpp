/*
 * Declares the router of the SDN directory and its three branches.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router sdn;
extern const router::Router sdn_controllers, sdn_vnets, sdn_zones;

}  // namespace api

// Authorities that sign the console's certificate, a source file for each branch.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router acme_branch, acme_accounts, acme_plugins;

}  // namespace api

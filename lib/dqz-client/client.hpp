// A backup server to talk to. The calls that it knows stand beside this file, by area:
//
//   const dqz::DqzClient server(connection);
//   auto stores = co_await server(dqz::list_dqz_datastores);
#pragma once
#include "client/call.hpp"

namespace dqz {

struct BackupServer;
using DqzClient = client::Client<BackupServer>;
template <class Signature>
using Call = client::Call<BackupServer, Signature>;

}  // namespace dqz

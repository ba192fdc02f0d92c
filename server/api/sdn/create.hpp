// What the methods share that create a network on several clusters at once.
#pragma once
#include "access-control/user_info.hpp"
#include "server/remotes/sdn_transaction.hpp"
#include "vxq-client/sdn.hpp"

namespace api {

inline constexpr schema::IntegerSchema kVxlanId{.description = "VXLAN VNI", .minimum = 1, .maximum = 0xFFFFFF};

// Returns the identifier of the task that makes the edits.
inline identity::Upid start_sdn_transaction(const char* worker_type, std::vector<server::SdnEdit> edits,
                                            const router::RpcEnvironment& env) {
  return daemons::spawn_worker_task(
      {.worker_type = worker_type, .worker_id = {}, .auth_id = access_control::caller_of(env).to_string()},
      [edits = std::move(edits)](auto task) { return server::run_sdn_transaction(std::move(task), edits); });
}

}  // namespace api

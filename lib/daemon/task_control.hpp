// Asking about and stopping worker tasks of other processes, over their control sockets.
#pragma once
#include "daemon/command_socket.hpp"
#include "identity/upid.hpp"

namespace daemons {

// Lets others ask about and stop the tasks of this process.
void register_worker_task_commands(CommandSocket& socket);

// Whether the task runs, in whichever process.
Async<bool> query_worker_task_status(identity::Upid upid);

// Asks the task to stop and returns at once; a failure is logged.
void send_worker_abort(identity::Upid upid);

}  // namespace daemons

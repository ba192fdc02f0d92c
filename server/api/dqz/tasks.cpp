// The tasks of a backup server, asked of the server itself.
#include "dqz-client/node.hpp"
#include "server/api/dqz/dqz.hpp"
#include "server/api/remote_method.hpp"
#include "server/api/remote_task.hpp"

using namespace router;

namespace api {
namespace {

class ServerTask {
 public:
  static constexpr auto kType = zek::RemoteType::dqz;

  ServerTask(std::string_view remote, const zek::RemoteUpid& task)
      : upid_(task.upid), server_(server::connect_to_backup_server(remote)) {}

  Async<dqz::TaskStatus> status() const { return server_(dqz::get_dqz_task_status, upid_); }
  static bool runs(const dqz::TaskStatus& status) { return status.status == dqz::RunState::running; }
  auto log(vxq::LogQuery part) const { return server_(dqz::get_dqz_task_log, upid_, part); }
  Async<void> stop() const { return server_(dqz::stop_dqz_task, upid_); }

 private:
  std::string upid_;
  DqzClient server_;
};

}  // namespace

constinit const Router backup_server_tasks{
    .get = &remote_method<"Get the list of tasks either for a specific node, or query all at once.", kMayAuditRemote,
                          hand_on<dqz::list_dqz_node_tasks>>,
    .match_all = {"upid", &remote_task<ServerTask>}};

}  // namespace api

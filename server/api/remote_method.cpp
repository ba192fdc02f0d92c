/*
 * Does the work around a call to a remote: finds the node of a guest beforehand, names and follows
 * a started task afterwards, and turns away callers who can see nothing there. Lists of guests are
 * shared through the remote's contact, so the key and the age limit of a question decide who gets
 * whose answer.
 */
#include "server/api/remote_method.hpp"

#include "logging/log.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/tasks/follow.hpp"
#include "vxq-client/cluster.hpp"

namespace api {

using GuestNodes = std::map<std::uint32_t, std::string>;

// Where the cluster lists a guest twice, the first entry counts.
static Async<GuestNodes> list_guest_nodes(VxqClient cluster) {
  GuestNodes nodes;
  // Entries without an id or a node are passed over.
  for (auto& guest : co_await cluster(vxq::list_cluster_resources, vxq::ClusterResourceKind("vm")))
    if (guest.vmid && guest.node) nodes.try_emplace(*guest.vmid, std::move(*guest.node));
  co_return nodes;
}

// A guest may be younger than the list, so it is looked for in another one, too.
Async<std::string> find_guest_node(std::string remote, VxqClient cluster, std::uint32_t vmid, Purpose purpose,
                                   std::string endpoint) {
  if (purpose == Purpose::change) cluster = cluster.unhurried();
  // The key under which callers share an answer. With endpoint "n1", readers ask "guests n1" and
  // changers "guests for changes n1".
  const std::string question = (purpose == Purpose::change ? "guests for changes " : "guests ") + endpoint;
  const auto contact = server::Contact::with(server::configured_remote(remote, zek::RemoteType::vxq));
  for (int attempt = 0; attempt < 2; ++attempt) {
    // Worked out anew for each attempt. A list begun before the last move could name the node that
    // a guest has left, so the later of the two times counts.
    const auto oldest = std::max(contact->health->oldest_to_join(), contact->health->last_move.load());
    const auto nodes = co_await contact->questions.get(list_guest_nodes(cluster), question, oldest);
    // Copied, not moved, since others may hold the same list.
    if (const auto found = nodes->find(vmid); found != nodes->end()) co_return found->second;
  }
  throw Error::http(404, "no such vmid");
}

Async<zek::RemoteUpid> take_task(std::string remote, std::string task, Tracking tracking) {
  auto named = zek::RemoteUpid::create(std::move(remote), std::move(task));
  if (tracking == Tracking::off) co_return named;
  // The task runs already. If this failed the request, the caller would think that nothing had
  // started and might start it again, so the error is logged and the name still returned.
  try {
    co_await server::remote_tasks::track_remote_task(named);
  } catch (const std::exception& error) {
    logging::error("{} was started, but can't be followed: {}", named.to_string(), error.what());
  }
  co_return named;
}

void check_list_access(const router::RpcEnvironment& env, std::string_view remote) {
  if (!server::Scope(env, {}).has_any_resource(remote)) throw Error::http(403, "user has no access to resource list");
}

}  // namespace api

/*
 * Keeps one cache entry with the update summaries of remotes and their nodes. A refresh asks the
 * nodes first, and then merges what it found into the entry within one edit, so nothing waits for
 * the network while the entry is being changed. Failures become summaries with an error, and
 * keep_known fills these with what the entry had before. Single nodes can be updated or remotes
 * forgotten between refreshes, through edits of the same entry.
 */
#include "server/remotes/updates/summary.hpp"

#include "server/remotes/connections.hpp"
#include "server/remotes/patience.hpp"
#include "server/remotes/remote_cache.hpp"
#include "server/remotes/updates/node.hpp"
#include "text/system_error.hpp"

namespace server::remote_updates {
namespace {

using zek::NodeUpdateSummary, zek::RemoteUpdateSummary, zek::UpdateSummary;
using zek_config::Remote;

constexpr const char *kKey = "remote-updates", *kName = "'remote-updates' entry";

// Where earlier versions kept the summary.
constexpr const char* kObsoleteFile = "/var/cache/quorvex-fleet-console/remote-updates.json";

void remove_obsolete_update_cache_file() {
  // A file that isn't there is the usual case and not worth a message. Other failures are logged
  // and don't fail the refresh.
  if (::unlink(kObsoleteFile) == 0)
    logging::info("removed obsolete remote update cachefile {}", kObsoleteFile);
  else if (errno != ENOENT)
    logging::error("could not clean up old remote update cache file {}: {}", kObsoleteFile, text::system_error(errno));
}

// A node that fails is logged, and its summary says so.
Async<RemoteUpdateSummary> fetch_summary(const Remote& remote, const Patience& patience) {
  const auto connection = patience.connect(remote);
  // If this throws, the remote as a whole has failed, and refresh_remote_updates makes the
  // summary. From here on a failure concerns one node, and the remote still counts as a success.
  const auto nodes = co_await list_nodes(remote.type, connection);
  auto found = co_await async::on_all(nodes, [&](const std::string& node) {
    return list_node_updates_and_status(packages_of(remote.type, connection, node));
  });
  RemoteUpdateSummary summary{.remote_type = remote.type, .status = zek::UpdateSummaryStatus::success};
  // The results are in the order of `nodes`, so one index serves both.
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    if (found[i]) {
      summary.nodes[nodes[i]] = std::move(found[i]->summary);
    } else {
      logging::error("could not fetch available updates from remote '{}', node '{}': {}", remote.id, nodes[i],
                     message_of(found[i].error()));
      summary.nodes[nodes[i]] = {.status_message = chain(found[i].error())};
    }
  }
  co_return summary;
}

// What was known of a remote or node that fails now is shown on, beside the error.
void keep_known(RemoteUpdateSummary& found, RemoteUpdateSummary known) {
  if (found.status == zek::UpdateSummaryStatus::error) {
    // Such a summary comes without nodes, so it takes over the known ones as they were, with their
    // own status.
    found.nodes = std::move(known.nodes);
    return;
  }
  // Nodes that the remote no longer lists aren't in `found` and so disappear.
  for (auto& [node, summary] : found.nodes) {
    const auto last = known.nodes.find(node);
    if (summary.status != zek::NodeUpdateStatus::error || last == known.nodes.end()) continue;
    // The old summary gets the new status and message and then replaces the new one. A node that
    // had 5 updates and fails now still shows 5, with the time of its last good refresh, next to
    // the error.
    last->second.status = summary.status;
    last->second.status_message = std::move(summary.status_message);
    summary = std::move(last->second);
  }
}

}  // namespace

UpdateSummary read_cached_update_summary(const std::vector<Remote>& remotes) {
  auto known = global_cache().get_if_readable<UpdateSummary>(kKey, kName);
  UpdateSummary summary;
  for (const Remote& remote : remotes) {
    // The entry is moved out of the cached map without a copy. The handle is empty if there is no
    // readable cache or the remote isn't in it, and then the status is unknown.
    auto node = known ? known->value.remotes.extract(remote.id) : decltype(summary.remotes)::node_type();
    if (node)
      summary.remotes.insert(std::move(node));
    else
      summary.remotes[remote.id] = {.remote_type = remote.type, .status = zek::UpdateSummaryStatus::unknown};
  }
  return summary;
}

Async<void> refresh_remote_updates(std::vector<Remote> remotes) {
  const auto patience = Patience::of_job();
  auto found = co_await ask_all(std::move(remotes), [&](const Remote& of) { return fetch_summary(of, patience); });
  for (auto& [remote, summary] : found) {
    if (summary) continue;
    logging::error("could not fetch available updates from remote '{}': {}", remote.id, message_of(summary.error()));
    // Afterwards each result holds a summary, which the edit below relies on when it dereferences
    // them.
    summary = RemoteUpdateSummary{.remote_type = remote.type, .status = zek::UpdateSummaryStatus::error};
  }
  co_await async::blocking([found = std::move(found)]() mutable {
    global_cache().edit<UpdateSummary>(kKey, kName, [&](UpdateSummary& all) {
      for (auto& [remote, summary] : found) {
        // Asking takes a while, and the configuration may have changed since. A remote that was
        // removed mustn't come back into the cache.
        if (!is_still_configured(remote)) continue;
        RemoteUpdateSummary& known = all.remotes[remote.id];
        // For a remote that is new to the cache, `known` is an empty summary that was just
        // inserted. Its content is moved away here, and the next line fills it again.
        keep_known(*summary, std::move(known));
        known = std::move(*summary);
      }
      // Remotes that weren't asked stay, but entries whose name has left the configuration go.
      const auto configured = zek_config::cached_remotes_config();
      std::erase_if(all.remotes, [&](const auto& remote) { return !configured->find(remote.first); });
    });
    // Comes after the edit, so the old file stays if that throws.
    remove_obsolete_update_cache_file();
  });
}

Async<void> refresh_all_remote_updates() {
  co_await refresh_remote_updates(co_await async::blocking([] { return zek_config::configured_remotes(); }));
}

Async<void> update_cached_node_summary(Remote remote, std::string node, NodeUpdateSummary summary) {
  // A backup server has one entry, whatever name the caller used. In a cluster "localhost" could
  // be any node, and storing it would add a node that doesn't exist.
  if (remote.type == zek::RemoteType::dqz) {
    node = "localhost";  // by whatever name it was asked
  } else if (node == "localhost") {
    co_return;  // whichever node of the cluster that was
  }
  try {
    // The copies belong to the function that runs elsewhere, and the edit inside can refer to
    // them.
    co_await async::blocking([=] {
      global_cache().edit<UpdateSummary>(kKey, kName, [&](UpdateSummary& all) {
        if (!is_still_configured(remote)) return;
        const RemoteUpdateSummary empty{.remote_type = remote.type, .status = zek::UpdateSummaryStatus::success};
        // try_emplace leaves an existing entry alone, so the other nodes and the status of the
        // remote stay as they are. `empty` is used for a remote without an entry.
        all.remotes.try_emplace(remote.id, empty).first->second.nodes[node] = summary;
      });
    });
  } catch (const Error& error) {
    logging::error("could not update 'remote-updates' API cache entry: {}", error.message());
  }
}

// A remote without an entry is no error: erase then does nothing.
void forget_update_summary(const std::string& remote) {
  global_cache().edit<UpdateSummary>(kKey, kName, [&](UpdateSummary& summary) { summary.remotes.erase(remote); });
}

}  // namespace server::remote_updates

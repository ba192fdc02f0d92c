// Lists of the networks of all clusters. Each object is shown as its cluster does, beside the name of that remote.
#pragma once
#include "logging/log.hpp"
#include "server/remotes/patience.hpp"
#include "server/remotes/resources/scope.hpp"
#include "vxq-client/client.hpp"

namespace api {

template <class Object>
struct OnCluster {
  std::string remote;
  Object object;
};

struct ListOnClusters {
  std::optional<bool> pending, running;
  std::optional<std::vector<std::string>> remotes;

  static constexpr schema::Schema kRemote{zek_config::Remote::kId};

  static constexpr auto fields() {
    using namespace schema;
    using T = ListOnClusters;
    return Fields{field<&T::pending>("Include a list of attributes whose changes are currently pending."),
                  field<&T::running>("If true shows the running configuration, otherwise the pending configuration."),
                  field<&T::remotes>("Only ask these remotes.", ArraySchema{.items = &kRemote})};
  }
};

// Calls `list(VxqClient)` for every cluster that the caller may see and asks for. Those that don't answer are missing;
// the log says so when it begins, and calls what they should have listed `objects`. Throws where none answers.
template <class Object, class List>
Async<std::vector<OnCluster<Object>>> list_on_clusters(std::string_view objects,
                                                       std::optional<std::vector<std::string>> remotes,
                                                       router::RpcEnvironment env, List list) {
  static server::Failures failures;
  auto clusters = co_await async::blocking([remotes = std::move(remotes), env = std::move(env)] {
    const server::Scope scope(env, {});
    scope.require_any_resource();
    return server::visible_remotes(scope, {.type = zek::RemoteType::vxq, .ids = remotes});
  });
  std::ranges::sort(clusters, {}, &zek_config::Remote::id);
  const server::Patience patience;
  auto found = co_await server::ask_all(std::move(clusters), [&](const zek_config::Remote& remote) {
    return list(vxq::VxqClient(patience.connect(remote)));
  });
  std::vector<OnCluster<Object>> all;
  std::string failure;
  bool any_answer = found.empty();
  for (auto& [remote, answer] : found) {
    if (answer) {
      failures.end(remote.id);
      any_answer = true;
      for (Object& object : *answer) all.push_back({remote.id, std::move(object)});
    } else {
      failure = fmt::format("could not fetch {} from remote {}: {}", objects, remote.id, chain(answer.error()));
      logging::log(failures.begin(remote.id, answer.error()), "{}", failure);
    }
  }
  if (!any_answer) throw Error(failure);
  co_return all;
}

}  // namespace api

template <class Object>
struct schema::ValueCodec<api::OnCluster<Object>> {
  static constexpr Schema kRemoteId{zek_config::Remote::kId};
  static constexpr std::array kRemote{SchemaPropertyEntry{"remote", false, &kRemoteId}};
  static constexpr Schema kOwn{ObjectSchema{.properties = kRemote}};
  static constexpr std::array kParts{&kOwn, schema_of<Object>()};

  static constexpr Schema schema(std::string_view description) { return {AllOfSchema{description, kParts}}; }
  static void write(json::Writer& out, const api::OnCluster<Object>& value) {
    write_record(out, describe<Object>::record, &value.object, std::array{Tag{"remote", value.remote}});
  }
};

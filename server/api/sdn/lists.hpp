// Lists of the networks of all clusters. Each object is shown as its cluster does, beside the name of that remote.
#pragma once
#include "server/remotes/connections.hpp"
#include "server/remotes/questions.hpp"
#include "server/remotes/resources/scope.hpp"

namespace api {

template <class Object>
struct OfRemote {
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

// Calls `list(VxqClient)` for every cluster that the caller may see and asks for. `failed(remote, error)` is told of
// those that don't answer; the others are listed all the same.
template <class Object, class List, class Failed>
Async<std::vector<OfRemote<Object>>> list_on_clusters(std::optional<std::vector<std::string>> remotes,
                                                      router::RpcEnvironment env, List list, Failed failed) {
  static server::Questions questions;
  auto clusters = co_await async::blocking([remotes = std::move(remotes), env = std::move(env)] {
    const server::Scope scope(env, {});
    scope.require_any_resource();
    return server::visible_remotes(scope, {.type = zek::RemoteType::vxq, .ids = remotes});
  });
  std::ranges::sort(clusters, {}, &zek_config::Remote::id);
  auto found = co_await server::ask_all(std::move(clusters), [&](zek_config::Remote remote, async::Semaphore places) {
    return questions.ask(remote.id, list(vxq::VxqClient(server::connect_to_remote(remote))), places);
  });
  std::vector<OfRemote<Object>> all;
  for (auto& [remote, objects] : found) {
    if (objects)
      for (auto& object : *objects) all.push_back({remote.id, std::move(object)});
    else
      failed(remote.id, chain(objects.error()));
  }
  co_return all;
}

}  // namespace api

template <class Object>
struct schema::ValueCodec<api::OfRemote<Object>> {
  static constexpr Schema kRemoteId{zek_config::Remote::kId};
  static constexpr std::array kRemote{SchemaPropertyEntry{"remote", false, &kRemoteId}};
  static constexpr Schema kOwn{ObjectSchema{.properties = kRemote}};
  static constexpr std::array kParts{&kOwn, schema_of<Object>()};

  static constexpr Schema schema(std::string_view description) { return {AllOfSchema{description, kParts}}; }
  static void write(json::Writer& out, const api::OfRemote<Object>& value) {
    write_record(out, describe<Object>::record, &value.object, std::array{Tag{"remote", value.remote}});
  }
};

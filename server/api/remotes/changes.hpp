// Adds, changes and removes remotes, on request together with the API token that the console uses there.
#pragma once
#include "async/async.hpp"
#include "router/environment.hpp"
#include "zek-config/remotes.hpp"

namespace api {

struct RemoteId {
  std::string id;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&RemoteId::id>(zek_config::Remote::kId)};
  }
};

struct AddRemote : zek_config::Remote {
  std::optional<std::string> create_token;  // `authid` and `token` are then a user and its password

  static constexpr auto fields() {
    using namespace schema;
    return Fields{zek_config::Remote::fields(),
                  field<&AddRemote::create_token>(
                      "If given, create this token on the remote and use it.",
                      StringSchema{.min_length = 3, .max_length = 64, .format = &identifier_pattern})};
  }
};

struct UpdateRemote {
  std::string id;
  std::optional<std::string> digest;
  schema::Update<zek_config::Remote> changes;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&UpdateRemote::id>(zek_config::Remote::kId), field<&UpdateRemote::digest>(kDigest),
                  update<&UpdateRemote::changes>()};
  }
};

struct RemoveRemote {
  std::string id;
  bool delete_token = false;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&RemoveRemote::id>(zek_config::Remote::kId),
                  field<&RemoveRemote::delete_token>("If true, deletes the API token on the remote.",
                                                     BooleanSchema{.default_value = false})
                      .defaulted()};
  }
};

Async<void> add_remote(AddRemote parameters, router::RpcEnvironment env);
void update_remote(UpdateRemote parameters, router::RpcEnvironment env);
Async<void> remove_remote(RemoveRemote parameters, router::RpcEnvironment env);

}  // namespace api

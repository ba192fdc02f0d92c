// Adds, changes and removes remotes, on request together with the API token that the console uses there.
#pragma once
#include "async/async.hpp"
#include "router/environment.hpp"
#include "zek-config/remotes.hpp"

namespace api {

struct RemoteId {
  std::string id;
};

struct AddRemote : zek_config::Remote {
  std::optional<std::string> create_token;  // `authid` and `token` are then a user and its password
};

struct UpdateRemote {
  std::string id;
  std::optional<std::string> digest;
  schema::Update<zek_config::Remote> changes;
};

struct RemoveRemote {
  std::string id;
  bool delete_token = false;
};

Async<void> add_remote(AddRemote parameters, router::RpcEnvironment env);
void update_remote(UpdateRemote parameters, router::RpcEnvironment env);
Async<void> remove_remote(RemoveRemote parameters, router::RpcEnvironment env);

}  // namespace api

template <>
struct schema::describe<api::RemoteId> {
  static constexpr Fields fields{field<&api::RemoteId::id>("id", "", describe<zek_config::Remote>::kId)};
  static constexpr Record record{"RemoteId", "", fields};
};

template <>
struct schema::describe<api::AddRemote> {
  static constexpr Fields fields{describe<zek_config::Remote>::fields,
                                 field<&api::AddRemote::create_token>(
                                     "create-token", "If given, create this token on the remote and use it.",
                                     StringSchema{.min_length = 3, .max_length = 64, .format = &identifier_pattern})};
  static constexpr Record record{"AddRemote", "", fields};
};

template <>
struct schema::describe<api::UpdateRemote> {
  using T = api::UpdateRemote;
  static constexpr Fields fields{field<&T::id>("id", "", describe<zek_config::Remote>::kId),
                                 field<&T::digest>("digest", "", kDigest), update<&T::changes>()};
  static constexpr Record record{"UpdateRemote", "", fields};
};

template <>
struct schema::describe<api::RemoveRemote> {
  using T = api::RemoveRemote;
  static constexpr Fields fields{
      field<&T::id>("id", "", describe<zek_config::Remote>::kId),
      field<&T::delete_token>("delete-token", "If true, deletes the API token on the remote.",
                              BooleanSchema{.default_value = false})
          .defaulted()};
  static constexpr Record record{"RemoveRemote", "", fields};
};

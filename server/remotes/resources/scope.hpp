// What one caller may see of the fleet: what its privileges allow, or what a view selects.
#pragma once
#include "access-control/privileges.hpp"
#include "access-control/user_info.hpp"
#include "router/environment.hpp"
#include "zek-api-types/remote_upid.hpp"
#include "zek-api-types/resources.hpp"
#include "zek-config/remotes.hpp"
#include "zek-config/views.hpp"

namespace server {

zek_config::ViewConfig load_view(std::string_view id);

class Scope {
 public:
  Scope() = default;  // the system itself sees everything

  // One of the privileges is enough. A view takes their place; this throws where there is no such view or the caller
  // may not use it. This reads files.
  Scope(const router::RpcEnvironment& caller, const std::optional<std::string>& view,
        std::uint64_t privileges = access_control::kResourceAudit);

  // Without a view: whether there can be anything at all, or on this remote.
  bool has_any_resource(std::optional<std::string_view> remote = {}) const;
  void require_any_resource() const;  // throws 403 where there can't

  bool is_view() const { return view_.has_value(); }
  bool includes_remote(std::string_view remote) const;  // whether it may have something to show
  bool includes_resource(std::string_view remote, const zek::Resource& resource) const;
  bool includes_node(std::string_view remote, std::string_view node) const;
  bool selects_remote(std::string_view remote) const;  // the remote itself, whatever it has

  // Whoever may not see all of the remote may still see some guests, and the tasks of these and of his nodes: those
  // that he has started are among them.
  bool includes_guest(std::string_view remote, std::string_view vmid) const;
  bool includes_task(const zek::RemoteUpid& task) const;

 private:
  bool holds(std::initializer_list<std::string_view> below_resource) const;

  std::shared_ptr<const access_control::CachedUserInfo> users_;
  identity::Authid caller_;
  std::uint64_t privileges_ = 0;
  std::optional<zek_config::ViewConfig> view_;
};

// For lists that show all remotes to whoever may audit "/resource", even where that right doesn't reach down to them.
Scope fleet_scope(const router::RpcEnvironment& caller, const std::optional<std::string>& view);

struct RemoteFilter {
  std::optional<zek::RemoteType> type = {};
  std::optional<std::vector<std::string>> ids = {};  // unknown ones are passed over
};

// The configured remotes that may have something to show, in the order of their file:
//
//   Scope scope(env, {});
//   scope.require_any_resource();
//   auto clusters = visible_remotes(scope, {.type = zek::RemoteType::vxq});
std::vector<zek_config::Remote> visible_remotes(const Scope& scope, const RemoteFilter& filter = {});

}  // namespace server

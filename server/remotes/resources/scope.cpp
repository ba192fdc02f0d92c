#include "server/remotes/resources/scope.hpp"

namespace server {
namespace {

using access_control::kResourceAudit;
using zek_config::FilterRule;
using zek_config::ViewConfig;

// What the rules of views look at.
struct Subject {
  std::string_view remote, id;
  zek::ResourceType type;
  const zek::GuestResource* guest = nullptr;
};

bool matches(const FilterRule& rule, const Subject& subject) {
  switch (rule.key) {
    case FilterRule::resource_type:
      return rule.value == schema::name_of(subject.type);
    case FilterRule::resource_pool:
      return subject.guest && rule.value == subject.guest->pool;
    case FilterRule::resource_id:
      return rule.value == subject.id;
    case FilterRule::tag:
      return subject.guest && std::ranges::find(subject.guest->tags, rule.value) != subject.guest->tags.end();
    case FilterRule::remote:
      return rule.value == subject.remote;
  }
  return false;
}

bool includes(const ViewConfig& view, const Subject& subject) {
  auto any = [&](const std::vector<FilterRule>& rules) {
    return std::ranges::any_of(rules, [&](const FilterRule& rule) { return matches(rule, subject); });
  };
  return (view.include_all.value_or(false) || any(view.include)) && !any(view.exclude);
}

bool names(const std::vector<FilterRule>& rules, std::string_view remote) {
  return std::ranges::any_of(
      rules, [&](const FilterRule& rule) { return rule.key == FilterRule::remote && rule.value == remote; });
}

}  // namespace

ViewConfig load_view(std::string_view id) {
  auto views = zek_config::views_file.read().value;
  const ViewConfig* view = views.find(id);
  if (!view) throw Error("unknown view: {}", id);
  return *view;
}

Scope::Scope(const router::RpcEnvironment& caller, const std::optional<std::string>& view, std::uint64_t privileges)
    : users_(access_control::CachedUserInfo::load()),
      caller_(access_control::caller_of(caller)),
      privileges_(privileges) {
  if (!view) return;
  users_->check_privs(caller_, std::array<std::string_view, 2>{"view", *view}, kResourceAudit);
  view_ = load_view(*view);
}

void Scope::require_any_resource() const {
  if (users_ && !view_ && !users_->any_privs_below(caller_, std::array<std::string_view, 1>{"resource"}, privileges_))
    throw Error::http(403, "user has no access to resources");
}

bool Scope::includes_remote(std::string_view remote) const {
  if (!view_) {
    if (!users_) return true;
    return (users_->lookup_privs_details(caller_, std::array{std::string_view("resource"), remote}).held &
            privileges_) != 0;
  }
  if (names(view_->exclude, remote)) return false;
  return view_->include_all.value_or(false) || names(view_->include, remote) ||
         std::ranges::any_of(view_->include, [](const FilterRule& rule) { return rule.key != FilterRule::remote; });
}

bool Scope::includes_resource(std::string_view remote, const zek::Resource& resource) const {
  if (!view_) return true;
  zek::ResourceFacts known = facts(resource);
  return includes(*view_, {remote, known.id, known.type, known.guest});
}

bool Scope::includes_node(std::string_view remote, std::string_view node) const {
  return !view_ || includes(*view_, {remote, fmt::format("remote/{}/node/{}", remote, node), zek::ResourceType::node});
}

bool Scope::selects_remote(std::string_view remote) const {
  return !view_ ||
         ((view_->include_all.value_or(false) || names(view_->include, remote)) && !names(view_->exclude, remote));
}

Scope fleet_scope(const router::RpcEnvironment& caller, const std::optional<std::string>& view) {
  const auto users = access_control::CachedUserInfo::load();
  const bool sees_all = !view && users->holds(access_control::caller_of(caller), "resource", kResourceAudit);
  return sees_all ? Scope() : Scope(caller, view);
}

std::vector<zek_config::Remote> visible_remotes(const Scope& scope, const RemoteFilter& filter) {
  auto remotes = zek_config::configured_remotes(filter.type);
  std::erase_if(remotes, [&](const zek_config::Remote& remote) {
    return (filter.ids && std::ranges::find(*filter.ids, remote.id) == filter.ids->end()) ||
           !scope.includes_remote(remote.id);
  });
  return remotes;
}

}  // namespace server

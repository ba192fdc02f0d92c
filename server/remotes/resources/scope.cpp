/*
 * Answers what one caller may see of remotes, guests, nodes and tasks. A Scope has three modes,
 * told apart by its members: without users_ nothing is held back, with view_ the rules of the view
 * decide, and otherwise privileges held on paths below "resource" count. The question about a
 * remote is coarse, whether it may have something to show; those about resources, nodes and tasks
 * go further down.
 */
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

// An exclusion wins over any inclusion, even over include_all. Including tag "web" and excluding
// remote "b" shows a guest tagged "web" on "a", but not one on "b".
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
  // The right to the view is checked before the view is looked up, so a caller without it gets the
  // same refusal whether or not the view exists.
  users_->check_privs(caller_, std::array<std::string_view, 2>{"view", *view}, kResourceAudit);
  view_ = load_view(*view);
}

bool Scope::holds(std::initializer_list<std::string_view> below_resource) const {
  std::vector<std::string_view> path{"resource"};
  path.insert(path.end(), below_resource);
  // One common bit is enough: privileges_ 0b110 and held 0b010 give 0b010, so true. users_ must be
  // set here; callers rule out a null one first.
  return (users_->lookup_privs_details(caller_, path).held & privileges_) != 0;
}

bool Scope::has_any_resource(std::optional<std::string_view> remote) const {
  std::vector<std::string_view> path{"resource"};
  if (remote) path.push_back(*remote);
  return !users_ || view_ || users_->any_privs_below(caller_, path, privileges_);
}

void Scope::require_any_resource() const {
  if (!has_any_resource()) throw Error::http(403, "user has no access to resources");
}

bool Scope::includes_remote(std::string_view remote) const {
  if (!view_) return !users_ || holds({remote});
  if (names(view_->exclude, remote)) return false;
  // Rules on tags, pools, types or ids can't be judged by the name of a remote, so one of them
  // keeps each remote that isn't excluded: including tag "web" admits "a" even if nothing there
  // has that tag.
  return view_->include_all.value_or(false) || names(view_->include, remote) ||
         std::ranges::any_of(view_->include, [](const FilterRule& rule) { return rule.key != FilterRule::remote; });
}

// Applies only the view. Without one, no privilege is looked up here; includes_remote and
// includes_guest ask for those.
bool Scope::includes_resource(std::string_view remote, const zek::Resource& resource) const {
  if (!view_) return true;
  zek::ResourceFacts known = facts(resource);
  return includes(*view_, {remote, known.id, known.type, known.guest});
}

bool Scope::includes_node(std::string_view remote, std::string_view node) const {
  // The formatted id, such as "remote/a/node/n1", is a temporary that lives until includes()
  // returns, which the string_view in Subject relies on. With no guest given, rules on pools and
  // tags can't match.
  return !view_ || includes(*view_, {remote, fmt::format("remote/{}/node/{}", remote, node), zek::ResourceType::node});
}

bool Scope::includes_guest(std::string_view remote, std::string_view vmid) const {
  return includes_remote(remote) || (!view_ && holds({remote, "guest", vmid}));
}

bool Scope::includes_task(const zek::RemoteUpid& task) const try {
  // A right to the whole remote settles it before the task id is parsed, so such a caller also
  // sees tasks whose id can't be read.
  if (!view_ && includes_remote(task.remote)) return true;
  std::string node = "localhost";  // as views and rights call the only one of a backup server
  std::optional<std::string> subject;
  if (task.remote_type == zek::RemoteType::vxq) {
    vxq::VxqUpid upid = task.vxq_upid();
    node = std::move(upid.node);
    subject = std::move(upid.wid);
  }
  if (view_) return includes_remote(task.remote) && includes_node(task.remote, node);
  // A wid with nothing but digits, such as "105", needs the right to that guest. One with another
  // character, or no wid at all, needs the right to "system" of the node.
  const bool is_guest = subject && subject->find_first_not_of("0123456789") == subject->npos;
  return is_guest ? holds({task.remote, "guest", *subject}) : holds({task.remote, "node", node, "system"});
} catch (const Error&) {
  return false;  // nobody can tell what it works on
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
    // Absent ids let all remotes through, while an empty list lets none through.
    return (filter.ids && std::ranges::find(*filter.ids, remote.id) == filter.ids->end()) ||
           !scope.includes_remote(remote.id);
  });
  return remotes;
}

}  // namespace server

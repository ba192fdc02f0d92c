#include "zek-api-types/subscriptions.hpp"

#include <ranges>
#include <set>

using namespace schema;
using namespace zek;

static constexpr Fields kSubscriptionInfo{
    field<&SubscriptionInfo::status>(), field<&SubscriptionInfo::serverid>().alias("validdirectory"),
    members<&SubscriptionInfo::checktime, &SubscriptionInfo::key, &SubscriptionInfo::message,
            &SubscriptionInfo::productname, &SubscriptionInfo::regdate, &SubscriptionInfo::nextduedate,
            &SubscriptionInfo::url, &SubscriptionInfo::signature>};
constinit const RecordOf<SubscriptionInfo> SubscriptionInfo::record{kSubscriptionInfo};

constinit const RecordOf<NodeSubscriptionInfo> NodeSubscriptionInfo::record{
    members<&NodeSubscriptionInfo::status, &NodeSubscriptionInfo::sockets, &NodeSubscriptionInfo::key,
            &NodeSubscriptionInfo::level, &NodeSubscriptionInfo::check_time, &NodeSubscriptionInfo::next_due_date>};

static constexpr Fields kCachedSubscriptionState{field<&CachedSubscriptionState::node_info>()};
constinit const RecordOf<CachedSubscriptionState> CachedSubscriptionState::record{kCachedSubscriptionState};

static constexpr Fields kRemoteSubscriptions{
    field<&RemoteSubscriptions::remote>("Remote name"),
    field<&RemoteSubscriptions::error>("Any error that occurred when querying remote resources"),
    field<&RemoteSubscriptions::node_status>("A map from nodename to subscription info"),
    field<&RemoteSubscriptions::state>("Describes the state of subscription of the remote")};
constinit const RecordOf<RemoteSubscriptions> RemoteSubscriptions::record{
    kRemoteSubscriptions, {.description = "Lists the subscription level per node for the remote"}};

SubscriptionLevel zek::subscription_level_from_key(std::string_view key) {
  if (key.empty()) return SubscriptionLevel::none;
  const std::size_t dash = key.find('-');
  if (dash == 0 || dash == key.npos) return SubscriptionLevel::unknown;
  return schema::from_name<SubscriptionLevel>(key.substr(dash - 1, 1)).value_or(SubscriptionLevel::unknown);
}

RemoteSubscriptionState zek::summarize_subscription_state(const NodeSubscriptions& nodes) {
  const auto level_of = [](const auto& node) {
    const auto& info = node.second;
    if (!info) return SubscriptionLevel::unknown;
    const bool is_valid = info->status == SubscriptionStatus::fresh || info->status == SubscriptionStatus::active;
    return is_valid ? info->level : SubscriptionLevel::none;
  };
  const auto all = nodes | std::views::transform(level_of);
  std::set<SubscriptionLevel> levels(all.begin(), all.end());
  if (levels.contains(SubscriptionLevel::none)) return RemoteSubscriptionState::none;
  levels.erase(SubscriptionLevel::unknown);  // a node that couldn't be asked says nothing against the others
  if (levels.empty()) return RemoteSubscriptionState::unknown;
  return levels.size() == 1 ? RemoteSubscriptionState::active : RemoteSubscriptionState::mixed;
}

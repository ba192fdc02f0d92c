// Which support the nodes of the remotes have paid for. A subscription's key must not get into any log.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace zek {

enum class SubscriptionStatus { fresh, notfound, active, invalid, expired, suspended };
constexpr auto words(SubscriptionStatus) {
  return schema::enumeration({{"new"},
                              {"New", "", true},
                              {"notfound"},
                              {"NotFound", "", true},
                              {"active"},
                              {"Active", "", true},
                              {"invalid"},
                              {"Invalid", "", true},
                              {"expired"},
                              {"Expired", "", true},
                              {"suspended"},
                              {"Suspended", "", true}});
}
enum class SubscriptionLevel { none, unknown, community, basic, standard, premium };
constexpr auto words(SubscriptionLevel) {
  return schema::enumeration({{"None"},
                              {"none", "", true},
                              {"", "", true},
                              {"Unknown"},
                              {"unknown", "", true},
                              {"Community"},
                              {"community", "", true},
                              {"c", "", true},
                              {"Basic"},
                              {"basic", "", true},
                              {"b", "", true},
                              {"Standard"},
                              {"standard", "", true},
                              {"s", "", true},
                              {"Premium"},
                              {"premium", "", true},
                              {"p", "", true}});
}
constexpr SubscriptionLevel otherwise(SubscriptionLevel) { return SubscriptionLevel::unknown; }

// The letter before the first "-" says it.
SubscriptionLevel subscription_level_from_key(std::string_view key);

// As a backup server tells it.
struct SubscriptionInfo {
  SubscriptionStatus status;
  std::optional<std::string> serverid;
  std::optional<std::int64_t> checktime;
  std::optional<std::string> key, message, productname, regdate, nextduedate, url, signature;

  static const schema::RecordOf<SubscriptionInfo> record;
};

// As the console remembers it of the nodes of both kinds of remote.
struct NodeSubscriptionInfo {
  SubscriptionStatus status;
  std::optional<std::int64_t> sockets;
  std::optional<std::string> key;
  SubscriptionLevel level;
  std::optional<std::int64_t> check_time;
  std::optional<std::string> next_due_date;

  static const schema::RecordOf<NodeSubscriptionInfo> record;
};

using NodeSubscriptions = std::map<std::string, std::optional<NodeSubscriptionInfo>>;  // nothing: it didn't say

struct CachedSubscriptionState {
  NodeSubscriptions node_info;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CachedSubscriptionState> record;
};

enum class RemoteSubscriptionState { none, unknown, mixed, active };
constexpr auto words(RemoteSubscriptionState) {
  return schema::enumeration({{"none", "If there is at least one node with no valid subscription"},
                              {"unknown", "If the subscription could not be determined"},
                              {"mixed", "If all nodes have subscriptions, but with different levels"},
                              {"active", "All nodes have the same valid subscription level"}});
}

// Of the nodes of one remote, of which there must be one.
RemoteSubscriptionState summarize_subscription_state(const NodeSubscriptions& nodes);

// What the API answers about one remote.
struct RemoteSubscriptions {
  std::string remote;
  std::optional<std::string> error;
  std::optional<NodeSubscriptions> node_status;
  RemoteSubscriptionState state = RemoteSubscriptionState::unknown;

  static const schema::RecordOf<RemoteSubscriptions> record;
};

}  // namespace zek

// Which support the nodes of the remotes have paid for. A subscription's key must not get into any log.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace zek {

enum class SubscriptionStatus { fresh, notfound, active, invalid, expired, suspended };
enum class SubscriptionLevel { none, unknown, community, basic, standard, premium };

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

struct CachedSubscriptionState {
  std::map<std::string, std::optional<NodeSubscriptionInfo>> node_info;  // without a record: the node didn't say

  static const schema::RecordOf<CachedSubscriptionState> record;
};

}  // namespace zek

template <>
struct schema::describe<zek::SubscriptionStatus> {
  static constexpr auto words = enumeration({{"new"},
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
};

template <>
struct schema::describe<zek::SubscriptionLevel> {
  static constexpr auto otherwise = zek::SubscriptionLevel::unknown;
  static constexpr auto words = enumeration({{"None"},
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
};

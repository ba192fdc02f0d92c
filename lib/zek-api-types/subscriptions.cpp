#include "zek-api-types/subscriptions.hpp"

using namespace schema;
using namespace zek;

static constexpr Fields kSubscriptionInfo{
    field<&SubscriptionInfo::status>(), field<&SubscriptionInfo::serverid>().alias("validdirectory"),
    members<&SubscriptionInfo::checktime, &SubscriptionInfo::key, &SubscriptionInfo::message,
            &SubscriptionInfo::productname, &SubscriptionInfo::regdate, &SubscriptionInfo::nextduedate,
            &SubscriptionInfo::url, &SubscriptionInfo::signature>};
constinit const RecordOf<SubscriptionInfo> SubscriptionInfo::record{kSubscriptionInfo};

static constexpr Fields kNodeSubscriptionInfo{members<&NodeSubscriptionInfo::status, &NodeSubscriptionInfo::sockets,
                                                      &NodeSubscriptionInfo::key, &NodeSubscriptionInfo::level>,
                                              field<&NodeSubscriptionInfo::check_time>().named("check-time"),
                                              field<&NodeSubscriptionInfo::next_due_date>().named("next-due-date")};
constinit const RecordOf<NodeSubscriptionInfo> NodeSubscriptionInfo::record{kNodeSubscriptionInfo};

static constexpr Fields kCachedSubscriptionState{field<&CachedSubscriptionState::node_info>()};
constinit const RecordOf<CachedSubscriptionState> CachedSubscriptionState::record{kCachedSubscriptionState};

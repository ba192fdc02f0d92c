#include "zek-api-types/subscriptions.hpp"

using namespace schema;
using namespace zek;

static constexpr Fields kNodeSubscriptionInfo{field<&NodeSubscriptionInfo::status>("status"),
                                              field<&NodeSubscriptionInfo::sockets>("sockets"),
                                              field<&NodeSubscriptionInfo::key>("key"),
                                              field<&NodeSubscriptionInfo::level>("level"),
                                              field<&NodeSubscriptionInfo::check_time>("check-time"),
                                              field<&NodeSubscriptionInfo::next_due_date>("next-due-date")};
constinit const RecordOf<NodeSubscriptionInfo> NodeSubscriptionInfo::record{"NodeSubscriptionInfo", "",
                                                                            kNodeSubscriptionInfo};

static constexpr Fields kCachedSubscriptionState{field<&CachedSubscriptionState::node_info>("node_info")};
constinit const RecordOf<CachedSubscriptionState> CachedSubscriptionState::record{"CachedSubscriptionState", "",
                                                                                  kCachedSubscriptionState};

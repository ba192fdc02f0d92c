#include "zek-api-types/subscriptions.hpp"

using namespace schema;
using namespace zek;

static constexpr Fields kSubscriptionInfo{field<&SubscriptionInfo::status>("status"),
                                          field<&SubscriptionInfo::serverid>("serverid").alias("validdirectory"),
                                          field<&SubscriptionInfo::checktime>("checktime"),
                                          field<&SubscriptionInfo::key>("key"),
                                          field<&SubscriptionInfo::message>("message"),
                                          field<&SubscriptionInfo::productname>("productname"),
                                          field<&SubscriptionInfo::regdate>("regdate"),
                                          field<&SubscriptionInfo::nextduedate>("nextduedate"),
                                          field<&SubscriptionInfo::url>("url"),
                                          field<&SubscriptionInfo::signature>("signature")};
constinit const RecordOf<SubscriptionInfo> SubscriptionInfo::record{"SubscriptionInfo", "", kSubscriptionInfo};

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

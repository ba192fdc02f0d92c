// A hypervisor cluster to talk to. The calls that it knows stand beside this file, by area:
//
//   const vxq::VxqClient cluster = server::connect_to_cluster("east");
//   auto nodes = co_await cluster(vxq::list_nodes);
#pragma once
#include "client/call.hpp"

namespace vxq {

struct Cluster;
using VxqClient = client::Client<Cluster>;
template <class Signature>
using Call = client::Call<Cluster, Signature>;

using Vmid = std::uint32_t;

}  // namespace vxq

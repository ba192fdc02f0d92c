// Software-defined networks of hypervisor clusters. Whoever changes them holds a lock, named by its token.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

struct UnlockSdnConfig {
  std::optional<bool> force;
  std::optional<std::string> lock_token;

  static const schema::RecordOf<UnlockSdnConfig> record;
};

struct ReloadSdn {
  std::optional<std::string> lock_token;
  std::optional<bool> release_lock;

  static const schema::RecordOf<ReloadSdn> record;
};

struct CreateSdnController {
  std::optional<std::uint32_t> asn;
  std::optional<SdnControllerBgpMode> bgp_mode;
  std::optional<bool> bgp_multipath_as_path_relax;
  std::string controller;
  std::optional<bool> ebgp;
  std::optional<std::int64_t> ebgp_multihop;
  std::optional<std::string> fabric, isis_domain;
  std::optional<std::vector<std::string>> isis_ifaces;
  std::optional<std::string> isis_net, lock_token, loopback, node;
  std::optional<std::vector<std::string>> nodes;
  std::optional<std::string> peer_group_name;
  std::optional<std::vector<std::string>> peers;
  std::optional<std::string> route_map_in, route_map_out;
  ListControllersType type;

  static const schema::RecordOf<CreateSdnController> record;
};

}  // namespace vxq

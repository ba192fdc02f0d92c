// The branches of this host's API, a source file each.
#pragma once
#include "access-control/privileges.hpp"
#include "router/router.hpp"
#include "zek-api-types/schemas.hpp"
#include "zek-config/node_config.hpp"

namespace api {

extern const router::Router node_apt, node_certificates, node_config, node_dns, node_journal, node_network, node_report,
    node_status, node_syslog, node_tasks, node_termproxy, node_time, node_vncwebsocket;

// Whatever name the path gives the host, it is this one.
struct AtHost {
  std::string node;

  static constexpr auto fields() { return schema::Fields{schema::field<&AtHost::node>(zek::kNode)}; }
};

// Rights that several branches need. One name is one right, so that a row may be copied from one to another.
inline constexpr auto kMayAuditSystem = router::privilege("system", access_control::kSystemAudit);
inline constexpr auto kMayModifySystem = router::privilege("system", access_control::kSystemModify);
inline constexpr auto kMayAuditStatus = router::privilege("system/status", access_control::kSystemAudit);
inline constexpr auto kMayModifyCertificates = router::privilege("system/certificates", access_control::kSystemModify);
inline constexpr auto kMayModifyAll = router::privilege("", access_control::kSystemModify);

// Gives the proxy of these settings to APT, or takes it away.
void set_apt_proxy(const zek_config::NodeConfig& config);

}  // namespace api

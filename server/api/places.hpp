// Where on a remote a method works, as its first parameters, and the rights that callers need there. One name is one
// right in all branches, so that a row may be copied from one to another.
#pragma once
#include "access-control/privileges.hpp"
#include "router/permission.hpp"
#include "zek-api-types/schemas.hpp"
#include "zek-config/remotes.hpp"

namespace api {

// The base of the other places here. Each one puts its base's fields before its own, so a method
// that takes one gets the whole place as parameters.
struct InRemote {
  std::string remote;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&InRemote::remote>(zek_config::Remote::kId)};
  }
};
struct InNode : InRemote {
  std::string node;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InRemote::fields(), field<&InNode::node>(zek::kNode)};
  }
};
// Not built on InNode, whose node is required.
struct InNodes : InRemote {
  std::optional<std::string> node;  // all of them unless it is given

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InRemote::fields(), field<&InNodes::node>(zek::kNode)};
  }
};
// Built on InNodes because callers may not know where a guest runs: detail::ask sees the vmid and,
// if the node is empty, fills it in before the call.
struct InGuest : InNodes {
  // Zero is below the minimum of the schema, so it can't come from a caller.
  std::uint32_t vmid = 0;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InNodes::fields(), field<&InGuest::vmid>(IntegerSchema{.description = "A guest ID", .minimum = 1})};
  }
};

// The names in braces are those of the parameters, which fill them in: remote "r" and vmid 100
// give "resource/r/guest/100". A guest's place leaves out its node, so rights on it hold wherever
// it runs. Note that the system of a remote asks for kSystemModify, but that of a node for
// kResourceModify. As inline variables they have one address in the whole program, and can serve
// as the reference arguments of remote_method.
inline constexpr router::Permission
    kMayAuditRemote = router::privilege("resource/{remote}", access_control::kResourceAudit),
    kMayManageRemote = router::privilege("resource/{remote}", access_control::kResourceManage),
    kMayModifyRemote = router::privilege("resource/{remote}", access_control::kResourceModify),
    kMayModifyRemoteSystem = router::privilege("resource/{remote}", access_control::kSystemModify),
    kMayAuditNode = router::privilege("resource/{remote}/node/{node}", access_control::kResourceAudit),
    kMayOpenNodeConsole = router::privilege("resource/{remote}/node/{node}", access_control::kSysConsole),
    kMayAuditNodeSystem = router::privilege("resource/{remote}/node/{node}/system", access_control::kResourceAudit),
    kMayModifyNodeSystem = router::privilege("resource/{remote}/node/{node}/system", access_control::kResourceModify),
    kMayAuditGuest = router::privilege("resource/{remote}/guest/{vmid}", access_control::kResourceAudit),
    kMayManageGuest = router::privilege("resource/{remote}/guest/{vmid}", access_control::kResourceManage),
    kMayModifyGuest = router::privilege("resource/{remote}/guest/{vmid}", access_control::kResourceModify),
    kMayMigrateGuest = router::privilege("resource/{remote}/guest/{vmid}", access_control::kResourceMigrate),
    kMayAuditStorage = router::privilege("resource/{remote}/storage/{storage}", access_control::kResourceAudit),
    kMayAuditDatastore = router::privilege("resource/{remote}/datastore/{datastore}", access_control::kResourceAudit);

}  // namespace api

#include "zek-api-types/updates.hpp"

using namespace schema;
using namespace zek;

constinit const RecordOf<PackageVersion> PackageVersion::record{
    members<&PackageVersion::package, &PackageVersion::version>};

static constexpr Fields kNode{
    field<&NodeUpdateSummary::number_of_updates>("Number of packages that can be upgraded."),
    field<&NodeUpdateSummary::last_refresh>("When the node was asked, in seconds since the epoch."),
    field<&NodeUpdateSummary::status>("Whether the node answered."),
    field<&NodeUpdateSummary::status_message>("Why it did not."),
    field<&NodeUpdateSummary::versions>("Versions of the remote's product.").defaulted().unless_empty(),
    field<&NodeUpdateSummary::repository_status>("Whether the node's repositories suit production use.").defaulted()};
constinit const RecordOf<NodeUpdateSummary> NodeUpdateSummary::record{kNode};

static constexpr Fields kRemote{field<&RemoteUpdateSummary::nodes>("The nodes, by name."),
                                field<&RemoteUpdateSummary::remote_type>("The type of the remote."),
                                field<&RemoteUpdateSummary::status>("Whether the remote could be asked.")};
constinit const RecordOf<RemoteUpdateSummary> RemoteUpdateSummary::record{kRemote};

static constexpr Fields kSummary{field<&UpdateSummary::remotes>("Map of per-remote update summaries")};
constinit const RecordOf<UpdateSummary> UpdateSummary::record{kSummary,
                                                              {.description = "Update summary for all remotes."}};

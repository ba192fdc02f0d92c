// Datastores. Their snapshots come as a stream: see snapshots.hpp.
#pragma once
#include "dqz-api-types/datastore.hpp"
#include "dqz-api-types/snapshot.hpp"
#include "dqz-client/client.hpp"

namespace dqz {

inline constexpr Call<std::vector<DataStoreConfig>()> list_dqz_datastores{"GET config/datastore"};
inline constexpr Call<std::vector<DataStoreStatusListItem>()> get_dqz_datastore_usage{"GET status/datastore-usage"};
inline constexpr Call<std::vector<NamespaceListItem>(std::string, std::optional<NamespacePath>,
                                                     std::optional<std::uint64_t>)>
    list_dqz_namespaces{"GET admin/datastore/{datastore}/namespace?parent={parent}&max-depth={max-depth}"};

}  // namespace dqz

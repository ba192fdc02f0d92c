#include "server/api/ceph/ceph.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"clusters", &ceph_clusters}});

constinit const Router ceph_directory = directory<kDirectories>;

}  // namespace api

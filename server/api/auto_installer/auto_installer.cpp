#include "server/api/auto_installer/auto_installer.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches = branches({{"answer", &installer_answer},
                                            {"installations", &installations},
                                            {"prepared", &prepared_configs},
                                            {"tokens", &answer_tokens}});

constinit const Router auto_installer = index_of<kBranches>;

}  // namespace api

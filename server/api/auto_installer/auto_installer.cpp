#include "server/api/auto_installer/auto_installer.hpp"

using namespace router;

namespace api {

static constexpr auto kDirectories = subdirectories({{"answer", &installer_answer},
                                                     {"installations", &installations},
                                                     {"prepared", &prepared_configs},
                                                     {"tokens", &answer_tokens}});

constinit const Router auto_installer = directory<kDirectories>;

}  // namespace api

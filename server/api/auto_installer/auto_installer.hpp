// Unattended installation: a bare machine boots the installer and asks for its answer, and reports once it is
// installed. Operators prepare the configurations that answers are made from.
#pragma once
#include "access-control/privileges.hpp"
#include "router/router.hpp"

namespace api {

extern const router::Router auto_installer, installer_answer, installations, prepared_configs, answer_tokens;

inline constexpr router::Permission kMayReadInstallations =
    router::privilege("system/auto-installation", access_control::kSystemAudit);
inline constexpr router::Permission kMayChangeInstallations =
    router::privilege("system/auto-installation", access_control::kSystemModify);

}  // namespace api

// Unattended installation: a bare machine boots the installer and asks for its answer, and reports once it is
// installed. Operators prepare the configurations that answers are made from.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router auto_installer, installer_answer, installations, prepared_configs, answer_tokens;

}  // namespace api

// Random bytes from the kernel, fit for keys and secrets.
#pragma once
#include <string>

namespace sys {

std::string random_bytes(std::size_t count);
std::string random_uuid();

}  // namespace sys

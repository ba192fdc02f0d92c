// What is kept of a text that a remote tells of each of its nodes: it may invent a thousand of them.
#pragma once
#include <fmt/format.h>
#include <string>

namespace server {

inline std::string short_text(std::string_view text) { return fmt::format("{:.200}", text); }

}  // namespace server

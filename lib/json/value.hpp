// The JSON value tree of the system: members sorted by name in byte order, numbers as unsigned, signed or double.
// Only our own reader fills it and only our own writer writes it, since they hold the rules on nesting, numbers and
// texts; where records can be read or written directly, no tree is needed.
#pragma once
#include <nlohmann/json.hpp>

using JsonValue = nlohmann::json;

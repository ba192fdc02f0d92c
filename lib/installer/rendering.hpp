// From a prepared configuration to the answer for one machine.
#pragma once
#include "installer/answer.hpp"
#include "installer/prepared_config.hpp"

namespace installer {

// Whether the machine has a matching text at every place that the filter names. `info` is a SystemInfo as a value.
bool fits(const Texts& target_filter, const JsonValue& info);

// Fills the templates from `info` and the counters as they stand. Its errors are meant for the operator.
Answer render_answer(const PreparedConfig& config, JsonValue info);

// Throws what is wrong with counters that a client has given.
void check_counters(const Counters& counters);

// All go up after each answer, whether a template has used them or not.
void count_up(Counters& counters);

}  // namespace installer

// Which part of a task's log a method reads.
#pragma once
#include "schema/record.hpp"

namespace api {

// The members stay optional although the schema names defaults. Whoever reads them can thus tell a
// parameter that was left out from one given as 0 or 50, which matters for `download`, as it
// excludes the others.
struct LogPart {
  std::optional<std::uint64_t> start, limit;
  std::optional<bool> download;

  static constexpr auto fields() {
    using namespace schema;
    // A limit of 0 means the whole rest of the log, not an empty answer.
    return Fields{field<&LogPart::start>("Start at this line when reading the tasklog",
                                         IntegerSchema{.default_value = 0, .minimum = 0}),
                  field<&LogPart::limit>("The amount of lines to read from the tasklog. Setting this parameter to 0 "
                                         "will return all lines until the end of the file.",
                                         IntegerSchema{.default_value = 50, .minimum = 0}),
                  field<&LogPart::download>("Whether the tasklog file should be downloaded. This parameter can't be "
                                            "used in conjunction with other parameters",
                                            BooleanSchema{.default_value = false})};
  }
};

}  // namespace api

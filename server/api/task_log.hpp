// Which part of a task's log a method reads.
#pragma once
#include "schema/record.hpp"

namespace api {

struct LogPart {
  std::optional<std::uint64_t> start, limit;
  std::optional<bool> download;
};

}  // namespace api

template <>
struct schema::describe<api::LogPart> {
  using T = api::LogPart;
  static constexpr Fields fields{
      field<&T::start>("start", "Start at this line when reading the tasklog",
                       IntegerSchema{.default_value = 0, .minimum = 0}),
      field<&T::limit>(
          "limit",
          "The amount of lines to read from the tasklog. Setting this parameter to 0 will return all lines "
          "until the end of the file.",
          IntegerSchema{.default_value = 50, .minimum = 0}),
      field<&T::download>("download",
                          "Whether the tasklog file should be downloaded. This parameter can't be used in conjunction "
                          "with other parameters",
                          BooleanSchema{.default_value = false})};
  static constexpr Record record{"LogPart", "", fields};
};

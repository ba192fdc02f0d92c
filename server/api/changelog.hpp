// How the changelog of a package is asked for, on whichever host the other parameters name.
#pragma once
#include "apt/updates.hpp"
#include "schema/record.hpp"

namespace api {

template <class Place>
struct GetChangelog : Place {
  std::string name;
  std::optional<std::string> version;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{Place::fields(),
                  field<&GetChangelog::name>("Package name to get changelog of.",
                                             StringSchema{.format = &apt::package_name_pattern}),
                  field<&GetChangelog::version>("Package version to get changelog of. Omit to use candidate version.")};
  }
};

}  // namespace api

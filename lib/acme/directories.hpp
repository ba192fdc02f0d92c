// The directories of authorities that administrators can choose from. Any other is named by its URL.
#pragma once
#include "schema/record.hpp"

namespace acme {

struct KnownDirectory {
  std::string name, url;

  static constexpr schema::RecordOptions options{.description = "An ACME directory endpoint with a name and URL."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&KnownDirectory::name>("The ACME directory's name."),
                  field<&KnownDirectory::url>("The ACME directory's endpoint URL.")};
  }
};

inline constexpr const char* kDefaultDirectory = "https://acme-v02.api.letsencrypt.org/directory";

inline std::vector<KnownDirectory> known_directories() {
  return {{"Let's Encrypt V2", kDefaultDirectory},
          {"Let's Encrypt V2 Staging", "https://acme-staging-v02.api.letsencrypt.org/directory"}};
}

}  // namespace acme

// Which packages the product consists of and works with.
#pragma once
#include "apt/records.hpp"

namespace apt {

bool is_product_package(std::string_view name);

// Orders what is installed of them, and says which ones are not. The console itself comes second.
std::vector<APTUpdateInfo> product_versions(std::vector<APTUpdateInfo> installed);

// Of two versions of a package.
bool is_newer(const std::string& a, const std::string& b);

}  // namespace apt

#include "installer/locale.hpp"

namespace installer {

constinit const text::Regex country_pattern{"^[a-z]{2}$"};

}  // namespace installer

#include "tfa/login.hpp"

namespace tfa {

std::optional<std::string> authentication_challenge(const identity::Userid&) { return std::nullopt; }

void verify_response(const identity::Userid&, std::string_view, std::string_view) {
  throw Error("no second factor configured");
}

}  // namespace tfa

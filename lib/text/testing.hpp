// What tests of all libraries need.
#pragma once
#include <exception>
#include <string>
#include <type_traits>

// The text that a call returns ("no error" where it returns nothing), or the message of what it throws.
std::string outcome(auto&& call) {
  try {
    if constexpr (std::is_void_v<decltype(call())>) {
      call();
      return "no error";
    } else {
      return std::string(call());
    }
  } catch (const std::exception& error) {
    return error.what();
  }
}

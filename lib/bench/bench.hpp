// Compares speeds within one run, since machines differ and are noisy: how long our way takes against a known one.
#pragma once
#include <algorithm>
#include <chrono>
#include <fmt/format.h>

namespace bench {

inline bool missed = false;  // what the program ends with

inline double seconds(auto&& work) {
  auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void report(std::string_view name, double bound, double figure) {
  missed |= figure > bound;
  fmt::print("{:<58} {:>7.3f}  (at most {:g}){}\n", name, figure, bound, figure > bound ? "  MISSED" : "");
}

// Prints the best time of `ours` divided by the best time of `reference`, which may be `bound` at most.
void compare(std::string_view name, double bound, auto&& ours, auto&& reference, int rounds = 15) {
  double mine = 1e9, other = 1e9;
  for (int i = 0; i < rounds; ++i) {
    mine = std::min(mine, seconds(ours));
    other = std::min(other, seconds(reference));
  }
  report(name, bound, mine / other);
}

// Keeps the compiler from dropping a result that nobody uses.
void keep(const auto& value) { asm volatile("" : : "r,m"(value) : "memory"); }

}  // namespace bench

#pragma once

#include <algorithm>
#include <chrono>

namespace qel::bench {

// Nanoseconds that one call of `work` takes: the best of some runs, so that what else the machine
// does hardly counts.
template <typename Work>
double Measure(Work work) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kRunTime = std::chrono::milliseconds(10);
  double best = 1e30;
  long calls = 1;
  for (int run = 0; run < 10;) {
    const auto start = Clock::now();
    for (long i = 0; i < calls; ++i) work();
    const std::chrono::duration<double, std::nano> time = Clock::now() - start;
    if (time < kRunTime) {
      calls *= 2;
      continue;
    }
    best = std::min(best, time.count() / static_cast<double>(calls));
    ++run;
  }
  return best;
}

// One line of the result. With something measured in the same run to compare with, the ratio is
// what another machine would show as well.
void Print(const char* what, double nanoseconds);
void Print(const char* what, double nanoseconds, const char* other, double other_nanoseconds);

// Each benchmark is one function in a file of its own.
#define QELBENCH(name) void name();
#include "benchmarks.inc"
#undef QELBENCH

}  // namespace qel::bench

// qelbench measures the performance-critical operations of the runtime: all benchmarks, or those
// whose names begin with an argument.

#include <fmt/core.h>

#include <span>
#include <string_view>

#include "bench.h"

namespace qel::bench {

void Print(const char* what, double nanoseconds) {
  fmt::print("{:<40} {:>10.1f} ns\n", what, nanoseconds);
}

void Print(const char* what, double nanoseconds, const char* other, double other_nanoseconds) {
  fmt::print("{:<40} {:>10.1f} ns  {:>7.1f} times {}\n", what, nanoseconds,
             nanoseconds / other_nanoseconds, other);
}

}  // namespace qel::bench

int main(int argc, char** argv) {
  constexpr struct {
    std::string_view name;
    void (*run)();
  } kBenchmarks[] = {
#define QELBENCH(name) {#name, qel::bench::name},
#include "benchmarks.inc"
#undef QELBENCH
  };
  const std::span<char*> names(argv + 1, argc - 1);
  for (const auto& [name, run] : kBenchmarks) {
    const bool named =
        std::ranges::any_of(names, [&](const char* prefix) { return name.starts_with(prefix); });
    if (names.empty() || named) run();
  }
}

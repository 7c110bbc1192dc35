/*
 * Reads the emulator's times first, one per program, then fills the input and copies it to guest
 * memory in the guest's byte order. After that it times native and recompiled runs by turns and
 * prints the best recompiled time with its ratio to the other two. Emulated times are matched by
 * position alone, so kPrograms must keep the order in which the emulated program measures.
 */
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "guest.h"
#include "workload.h"

// Compares the speed of recompiled code with the same programs as built for the host and as run by
// an emulator.

namespace {

// The areas must not overlap: the words take 20000 bytes, the rows 64000 (0xFA00), and the largest
// result is as long as the rows. The stack grows down from 0x10000, below them all.
constexpr u32 kWordsAddress = 0x20000;
constexpr u32 kRowsAddress = 0x40000;
constexpr u32 kResultAddress = 0x80000;

struct Program {
  const char* name;
  void (*run_native)();
  void (*run_recompiled)();
};

constexpr Program kPrograms[] = {
    {"crc32", RunCrc32, [] { Call(crc32_82010000, kWordsAddress, sizeof words, kResultAddress); }},
    {"sort", RunSort,
     [] {
       // Sorting works in place, so each run needs a fresh copy; RunSort pays for the same copy.
       std::memcpy(guest_memory + kResultAddress, guest_memory + kWordsAddress, sizeof words);
       Call(sort_82010000, kResultAddress, kWords);
     }},
    {"multiply", RunMultiply,
     [] {
       Call(multiply_82010000, kWordsAddress, kWordsAddress + 4 * kFactorWords, kFactorWords,
            kResultAddress);
     }},
    {"matrix", RunMatrix,
     [] { Call(matrix_82010000, kRowsAddress, kRowsAddress, kMatrices, kResultAddress); }},
};

double Nanoseconds(void (*run)()) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
  double emulated[std::size(kPrograms)];
  std::FILE* const emulator = popen("qemu-ppc -cpu 7450 '" QEL_EMULATED_PROGRAMS "'", "r");
  for (double& time : emulated) {
    if (!emulator || std::fscanf(emulator, "%lf", &time) != 1) {
      std::fputs("qemu-ppc gave no times; is qemu-user installed?\n", stderr);
      return EXIT_FAILURE;
    }
  }
  // Waits for the emulator to exit, so that it does not compete with the runs timed below.
  pclose(emulator);

  FillInput();
  qel::memory::copy_and_swap_32_aligned(guest_memory + kWordsAddress, words, kWords);
  qel::memory::copy_and_swap_32_aligned(guest_memory + kRowsAddress, rows, 16 * kMatrices);
  for (std::size_t i = 0; i < std::size(kPrograms); ++i) {
    // The best of many short runs in turn, so that what else the machine does hardly counts.
    double native = HUGE_VAL, recompiled = HUGE_VAL;
    for (int run = 0; run < 2000; ++run) {
      native = std::min(native, Nanoseconds(kPrograms[i].run_native));
      recompiled = std::min(recompiled, Nanoseconds(kPrograms[i].run_recompiled));
    }
    std::printf("%-40s %10.1f ns  %5.2f times native code, %.2f times an emulator\n",
                kPrograms[i].name, recompiled, recompiled / native, recompiled / emulated[i]);
  }
}

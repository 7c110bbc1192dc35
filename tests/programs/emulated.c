/*
 * Enters at _start without a C runtime, makes its own system calls and writes one line per
 * workload, in the order in which the host benchmark lists its programs.
 */
#include "workload.h"

// Runs the workloads without a system library and prints the nanoseconds that one run of each
// takes.

static long Call(long number, long a, const void* b, long c) {
  register long r0 __asm__("r0") = number;
  register long r3 __asm__("r3") = a;
  register const void* r4 __asm__("r4") = b;
  register long r5 __asm__("r5") = c;
  __asm__ volatile("sc"
                   : "+r"(r0), "+r"(r3), "+r"(r4), "+r"(r5)
                   :
                   : "r6", "r7", "r8", "r9", "r10", "r11", "r12", "cr0", "ctr", "memory");
  return r3;
}

// Wraps around at 2^32, about 4.3 seconds, but the unsigned difference of two readings stays right
// for shorter runs.
static unsigned Nanoseconds(void) {
  static int time[2];
  Call(246, 1, time, 0);
  return (unsigned)time[0] * 1000000000 + (unsigned)time[1];
}

// The best of many runs.
static void Measure(void (*run)(void)) {
  unsigned best = ~0u;
  for (int i = 0; i < 300; ++i) {
    const unsigned start = Nanoseconds();
    run();
    const unsigned time = Nanoseconds() - start;
    if (time < best) best = time;
  }
  // Ten columns hold even 4294967295. Digits fill in from the right, and a best of 0 keeps the 0
  // already there.
  char text[11] = "         0\n";
  for (int i = 9; best != 0; --i, best /= 10) text[i] = (char)('0' + best % 10);
  Call(4, 1, text, sizeof text);
}

void _start(void) {
  FillInput();
  Measure(RunCrc32);
  Measure(RunSort);
  Measure(RunMultiply);
  Measure(RunMatrix);
  Call(1, 0, 0, 0);
}

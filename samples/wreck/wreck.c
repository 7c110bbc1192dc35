#include <guest.h>

// The game reaches an instruction that cannot be recompiled. That ends it, after its exception
// handlers have cleaned up.

// In guarded.S.
int guarded_call(int (*function)(int), int value);

void leave(void) { OutputDebugStringA("the game cleans up"); }
int accept(void) { return 0; }

static int run_aground(int value) {
  OutputDebugStringA("the game runs aground");
  __asm__ volatile("tlbsync");
  OutputDebugStringA("and goes on");
  return value;
}

int guest_main(void) { return guarded_call(run_aground, 0); }

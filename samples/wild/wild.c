#include <guest.h>

// A wild store inside two nested guarded functions. Both __finally handlers run, the inner one
// first, and then the fault ends the game.

// In guarded.S.
void inner_guard(void (*function)(void), const char* label);
void outer_guard(void (*function)(void), const char* label);

static void store_wildly(void) {
  OutputDebugStringA("the game stores wildly");
  *(volatile u32*)0x100 = 1;
  OutputDebugStringA("and goes on");
}

static void call_inner(void) { inner_guard(store_wildly, "inner handler"); }

int guest_main(void) {
  outer_guard(call_inner, "outer handler");
  return 0;
}

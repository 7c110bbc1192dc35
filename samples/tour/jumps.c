/*
 * Shows jumps out of nested calls, jumps on two threads, and a register's value after a jump.
 */
#include "tour.h"

// In setjmp.S.
typedef u32 JumpBuffer[21];
int setjmp(JumpBuffer buffer) __attribute__((returns_twice));
void longjmp(JumpBuffer buffer, int value) __attribute__((noreturn));
int kept_register(JumpBuffer first, JumpBuffer second, JumpBuffer target);

// Through a volatile pointer the compiler can't tell that the call never returns.
static void (*volatile jump)(JumpBuffer buffer, int value) = longjmp;
static volatile int frames;

__attribute__((noinline)) static int descend(u32* buffer, int depth) {
  frames++;
  if (depth == 0) {
    jump(buffer, frames);
    return 0;
  }
  // The addition after the call gives each level work to return to, so it is no plain tail call.
  // Depths 3 to 0 raise `frames` to 4, which becomes the jump's value.
  return descend(buffer, depth - 1) + frames;
}

// Jumps while the first thread is between its own setjmp and longjmp.
void jump_on_second_thread(const char* name) {
  JumpBuffer buffer;
  const int value = setjmp(buffer);
  // Standard C turns a value of 0 into 1, without which this would jump forever.
  if (value == 0) longjmp(buffer, 0);
  SAY("jumps: %s jumps to itself with %d", name, value);
}
GUEST_ENTRY(jump_on_second_thread_entry, jump_on_second_thread);

void show_jumps(void) {
  JumpBuffer buffer;
  const int value = setjmp(buffer);
  if (value == 0) {
    HANDLE thread;
    ExCreateThread(&thread, 0, 0, 0, jump_on_second_thread_entry, "the second thread", 0);
    NtWaitForSingleObjectEx(thread, 1, 0, 0);
    NtClose(thread);
    descend(buffer, 3);
  }
  SAY("jumps: the first thread jumps out of %d functions", value);

  JumpBuffer other;
  SAY("jumps: a register is again what it was at the first setjmp, %d, and at the second, %d",
      kept_register(buffer, other, buffer), kept_register(buffer, other, other));
}

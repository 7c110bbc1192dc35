/*
 * Two threads run the same loop on an atomic, a locked and a thread-local counter.
 */
#include "tour.h"

#define TURNS 20000

/* Each thread starts with its own 1 and so ends at 20001. */
static GUEST_THREAD_LOCAL int own_turns = 1;
static int atomic_turns;
static int locked_turns;
static CRITICAL_SECTION lock;

static void count(void) {
  for (int i = 0; i < TURNS; i++) {
    __atomic_fetch_add(&atomic_turns, 1, __ATOMIC_SEQ_CST);
    RtlEnterCriticalSection(&lock);
    locked_turns++;
    RtlLeaveCriticalSection(&lock);
    GUEST_LOCAL(own_turns)++;
  }
}

void second_thread(const char* name) {
  count();
  SAY("threads: %s has counted to %d", name, GUEST_LOCAL(own_turns));
}
GUEST_ENTRY(second_thread_entry, second_thread);

void show_threads(void) {
  /* The lock must be ready before the second thread can enter it. */
  RtlInitializeCriticalSection(&lock);
  HANDLE thread;
  ExCreateThread(&thread, 0, 0, 0, second_thread_entry, "the second one", 0);
  count();
  /* Only after this wait are both totals final, at 40000. */
  SAY("threads: waiting for it gives %d", NtWaitForSingleObjectEx(thread, 1, 0, 0));
  NtClose(thread);
  SAY("threads: %d and %d turns of both, %d of the first", atomic_turns, locked_turns,
      GUEST_LOCAL(own_turns));
}

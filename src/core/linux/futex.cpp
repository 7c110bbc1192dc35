/*
 * Makes the futex system calls directly: a wait with an optional absolute deadline, and a wake for
 * all waiters in this process.
 */
#include "core/linux/futex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <ctime>

namespace qel::thread {

void FutexWait(const std::atomic<u32>& word, u32 expected,
               std::chrono::steady_clock::time_point deadline) {
  using namespace std::chrono;
  timespec time;
  const timespec* timeout = nullptr;
  // The largest time point means no deadline, which the kernel expects as a null timeout.
  if (deadline != steady_clock::time_point::max()) {
    // The kernel refuses negative times, so an earlier deadline becomes 0 and has simply passed. A
    // deadline at 2.5 s splits into 2 s and 500,000,000 ns.
    const nanoseconds since_start =
        std::max(deadline.time_since_epoch(), steady_clock::duration(0));
    time.tv_sec = duration_cast<seconds>(since_start).count();
    time.tv_nsec = (since_start % seconds(1)).count();
    timeout = &time;
  }
  // Of the waiting forms, this one takes an absolute time of the steady clock.
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, expected, timeout, nullptr,
          FUTEX_BITSET_MATCH_ANY);
}

void FutexWake(const std::atomic<u32>* word) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

}  // namespace qel::thread

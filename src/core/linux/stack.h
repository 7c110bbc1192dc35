#pragma once

#include <cstddef>

namespace qel::thread {

// Where a thread left a stack and can go on. The bounds are AddressSanitizer's, which has to know
// what stack it watches.
struct StackPosition {
  void* pointer = nullptr;
  const void* bottom = nullptr;
  std::size_t size = 0;
};

// What to leave the stack with on which the caller runs; its pointer comes with the switch.
StackPosition CurrentStack();

// Prepares an unused stack: the first switch to it calls the function, which calls ArriveOnNewStack
// before anything else and never returns.
StackPosition NewStack(void* bottom, std::size_t size, void (*function)());
void ArriveOnNewStack();

// Goes on at `to`, and returns when somebody switches back to `from`. Only what a call preserves is
// kept.
void SwitchStack(StackPosition& from, const StackPosition& to);

// Calls the function. ExitTo, from whatever stack the thread is on by then, ends the call without
// unwinding it. The position has a pointer for as long as that is possible.
void CallWithExit(StackPosition& exit, void (*function)(void*), void* argument);
[[noreturn]] void ExitTo(StackPosition& exit);

}  // namespace qel::thread

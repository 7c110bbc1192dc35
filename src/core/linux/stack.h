#pragma once

#include <cstddef>

namespace qel::thread {

// A suspended stack. AddressSanitizer needs the bounds.
struct StackPosition {
  void* pointer = nullptr;
  const void* bottom = nullptr;
  std::size_t size = 0;
};

// The stack on which the caller runs, as the `from` of a switch, which sets its pointer.
StackPosition CurrentStack();

// Prepares an unused stack: the first switch to it calls the function, which calls ArriveOnNewStack
// before anything else and never returns.
StackPosition NewStack(void* bottom, std::size_t size, void (*function)());
void ArriveOnNewStack();

// Resumes `to`, and returns when something switches back to `from`. Only callee-saved registers are
// preserved.
void SwitchStack(StackPosition& from, const StackPosition& to);

// Calls the function. ExitTo ends the call without unwinding, from whatever stack the thread is on
// by then. The position has a pointer while that is possible.
void CallWithExit(StackPosition& exit, void (*function)(void*), void* argument);
[[noreturn]] void ExitTo(StackPosition& exit);

}  // namespace qel::thread

#include "core/linux/stack.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#if __has_feature(address_sanitizer)
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#endif

extern "C" {
void qel_switch_stack(void** save, void* const* load);
void qel_call_with_exit(void** save, void (*function)(void*), void* argument);
}

namespace qel::thread {
namespace {

// Notify AddressSanitizer of a stack switch. `frames` receives the fake stack of the stack being
// left, and is null when that stack is never resumed.
#if __has_feature(address_sanitizer)
void BeginSwitch(void** frames, const StackPosition& to) {
  __sanitizer_start_switch_fiber(frames, to.bottom, to.size);
}
void EndSwitch(void* frames, StackPosition* from = nullptr) {
  __sanitizer_finish_switch_fiber(frames, from ? &from->bottom : nullptr,
                                  from ? &from->size : nullptr);
}
// Discarded frames leave poisoned red zones.
void ForgetFramesBelow(const void* frame, const StackPosition& stack) {
  const auto* bottom = static_cast<const char*>(stack.bottom);
  __asan_unpoison_memory_region(bottom, static_cast<const char*>(frame) - bottom);
}
#else
void BeginSwitch(void** frames, const StackPosition& to) {}
void EndSwitch(void* frames, StackPosition* from = nullptr) {}
void ForgetFramesBelow(const void* frame, const StackPosition& stack) {}
#endif

}  // namespace

[[clang::no_sanitize("address")]] StackPosition CurrentStack() {
  // AddressSanitizer reports the bounds of the previous stack only at the end of a switch, so
  // pretend to switch away and back.
  StackPosition current;
  void* frames = nullptr;
  BeginSwitch(&frames, {});
  EndSwitch(frames, &current);
  BeginSwitch(&frames, current);
  EndSwitch(frames);
  return current;
}

StackPosition NewStack(void* bottom, std::size_t size, void (*function)()) {
  // The layout that SwitchStack leaves: six registers, then the return address. Above it is a
  // return address of 0 for the function itself, which ends the call chain for debuggers and the
  // unwinder.
  const std::uintptr_t frame[] = {0, 0, 0, 0, 0, 0, reinterpret_cast<std::uintptr_t>(function), 0};
  auto* top = reinterpret_cast<std::uintptr_t*>(static_cast<char*>(bottom) + size);
  return {std::copy_backward(std::begin(frame), std::end(frame), top), bottom, size};
}

[[clang::no_sanitize("address")]] void ArriveOnNewStack() { EndSwitch(nullptr); }

[[clang::no_sanitize("address")]] void SwitchStack(StackPosition& from, const StackPosition& to) {
  void* frames = nullptr;
  BeginSwitch(&frames, to);
  qel_switch_stack(&from.pointer, &to.pointer);
  EndSwitch(frames);
}

[[clang::no_sanitize("address")]] void CallWithExit(StackPosition& exit, void (*function)(void*),
                                                    void* argument) {
  exit = CurrentStack();
  qel_call_with_exit(&exit.pointer, function, argument);
  const bool exited = !std::exchange(exit.pointer, nullptr);
  if (exited) {
    EndSwitch(nullptr);
    ForgetFramesBelow(__builtin_frame_address(0), exit);
  }
}

[[clang::no_sanitize("address")]] void ExitTo(StackPosition& exit) {
  void* const target = std::exchange(exit.pointer, nullptr);
  BeginSwitch(nullptr, exit);
  void* nobody_returns_here;
  qel_switch_stack(&nobody_returns_here, &target);
  std::unreachable();
}

}  // namespace qel::thread

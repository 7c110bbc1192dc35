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

// Tell AddressSanitizer of a change of stack. `frames` is for the frames that it keeps elsewhere on
// behalf of the stack that is left, and null when nobody comes back to that stack.
#if __has_feature(address_sanitizer)
void BeginSwitch(void** frames, const StackPosition& to) {
  __sanitizer_start_switch_fiber(frames, to.bottom, to.size);
}
void EndSwitch(void* frames, StackPosition* from = nullptr) {
  __sanitizer_finish_switch_fiber(frames, from ? &from->bottom : nullptr,
                                  from ? &from->size : nullptr);
}
// Frames that were dropped leave their red zones behind.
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
  // Only the end of a switch tells the bounds of the stack that was left, so switch to nowhere and
  // back.
  StackPosition current;
  void* frames = nullptr;
  BeginSwitch(&frames, {});
  EndSwitch(frames, &current);
  BeginSwitch(&frames, current);
  EndSwitch(frames);
  return current;
}

StackPosition NewStack(void* bottom, std::size_t size, void (*function)()) {
  // As SwitchStack leaves a stack: six registers, then the return address. Above it stands a return
  // address of 0 for the function itself, where debuggers and exceptions stop looking for callers.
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

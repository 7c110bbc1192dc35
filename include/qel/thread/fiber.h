#pragma once

#include <cstddef>

namespace qel::thread {

// A stack with an execution context, which a thread resumes by switching to it. A switch saves the
// callee-saved registers, but not the floating-point control words: these belong to the guest's
// registers, which the caller switches.
//
// A fiber may be resumed on another thread than before.
struct Fiber {
  // Makes the calling thread, with the stack it is on, the first of its fibers. Null when it is one
  // already.
  static Fiber* ConvertCurrentThread();

  // What the calling thread runs; null when that is no fiber.
  static Fiber* Current();

  // `entry` starts with the first switch to the fiber; when it returns, the thread ends. Returns
  // null when there is no memory for the stack, which has at least 8 MiB.
  static Fiber* Create(std::size_t stack_size, void (*entry)(void*), void* parameter);

  // Goes on in `fiber`, and returns when somebody switches back. Only on a converted thread.
  static void SwitchTo(Fiber* fiber);

  // Frees the fiber. Called on the running fiber, it converts the thread back to a plain thread,
  // which keeps the stack until it ends.
  void Destroy();

  const bool is_thread_fiber;

 protected:
  explicit Fiber(bool is_thread_fiber) : is_thread_fiber(is_thread_fiber) {}
  ~Fiber() = default;
};

}  // namespace qel::thread

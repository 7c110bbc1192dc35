#pragma once

#include <qel/ppc/context.h>
#include <qel/types.h>

namespace qel::memory {
class Memory;
}  // namespace qel::memory

namespace qel::runtime {

// The register context of a guest thread, and the state that the runtime needs to run code on it.
// The thread's owner creates it, and destroys it after the thread has stopped running guest code;
// one host thread uses it at a time. A fiber binds a register context of its own to the thread.
class ThreadState {
 public:
  // Not a guest thread id: the result of GetThreadID when no state is bound. A state created with
  // it gets an id derived from the host thread's.
  static constexpr u32 kNoThreadId = 0xFFFFFFFF;

  ThreadState(u32 thread_id, u32 stack_address, u32 pcr_address, memory::Memory* memory);
  ~ThreadState();
  ThreadState(const ThreadState&) = delete;
  ThreadState& operator=(const ThreadState&) = delete;

  // The state that the calling host thread runs on; null when there is none.
  static ThreadState* Get() { return current_; }
  static void Bind(ThreadState* state) { current_ = state; }
  static u32 GetThreadID() { return current_ ? current_->thread_id_ : kNoThreadId; }

  // The registers in use.
  PPCContext* context() { return context_; }
  // Null restores the thread's own context.
  void set_context(PPCContext* context);
  u32 thread_id() const { return thread_id_; }
  u32 pcr_address() const { return pcr_address_; }
  memory::Memory* memory() const { return memory_; }

 private:
  // This access model avoids a function call for each access; exports read their caller's registers
  // often.
  [[gnu::tls_model("initial-exec")]] static thread_local constinit ThreadState* current_;

  memory::Memory* const memory_;
  const u32 pcr_address_;
  const u32 thread_id_;
  PPCContext own_context_{};
  PPCContext* context_ = &own_context_;
};

// The registers of the guest code that called the running export. There must be a bound state.
PPCContext* current_ppc_context();

}  // namespace qel::runtime

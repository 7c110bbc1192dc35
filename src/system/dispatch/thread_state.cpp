/*
 * Sets up the registers that a guest thread starts with, and finds the register context of the
 * running thread. A thread-local pointer leads from the host thread to its state, so a state must
 * be bound before current_ppc_context() is called.
 */
#include <qel/assert.h>
#include <qel/system/thread_state.h>
#include <qel/thread/thread.h>

namespace qel::runtime {
namespace {

// Vector and floating-point units available, interrupts enabled.
constexpr u32 kInitialMachineState = 0x0200A000;

// The top bit marks ids taken from the host: 0x1234 becomes 0x80001234.
u32 HostThreadId() { return thread::current_thread_system_id() | 0x80000000; }

}  // namespace

constinit thread_local ThreadState* ThreadState::current_ = nullptr;

ThreadState::ThreadState(u32 thread_id, u32 stack_address, u32 pcr_address, memory::Memory* memory)
    : memory_(memory),
      pcr_address_(pcr_address),
      thread_id_(thread_id == kNoThreadId ? HostThreadId() : thread_id) {
  own_context_.msr = kInitialMachineState;
  own_context_.r1.u64 = stack_address;
  own_context_.r13.u64 = pcr_address;
}

ThreadState::~ThreadState() {
  // Another state may be bound to this thread by now, and that one has to stay.
  if (current_ == this) current_ = nullptr;
}

void ThreadState::set_context(PPCContext* context) {
  context_ = context ? context : &own_context_;
  // Whichever context is chosen, r13 has to hold the PCR address. Null goes back to the state's
  // own context.
  context_->r13.u64 = pcr_address_;
}

PPCContext* current_ppc_context() {
  ThreadState* ts = ThreadState::Get();
  QEL_ASSERT(ts, "current_ppc_context() called without bound ThreadState");
  return ts->context();
}

}  // namespace qel::runtime

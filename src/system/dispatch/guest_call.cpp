#include <qel/assert.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/perf/zone.h>
#include <qel/ppc/export.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/thread/host_code.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "system/threads/deferred_calls.h"
#include "system/threads/interrupt_scope.h"

// Calls of guest functions by the host.

namespace qel::runtime {
namespace {

using ppc::ArgTranslator;

// The stack frame that the guest function believes its caller to have. That caller's return address
// is at its end.
constexpr u32 kFrameSize = 176;
constexpr u32 kReturnAddressSize = 8;
constexpr std::size_t kMaxArguments =
    std::size(ArgTranslator::kIntegerRegisters) +
    (kFrameSize - kReturnAddressSize - ArgTranslator::kStackArguments) / 8;

// Easily recognised in a guest stack trace as the end of the guest's part.
constexpr u32 kHostReturnAddress = 0xBCBCBCBC;

// Binds a thread state to the calling thread for one guest call, and allocates the call's stack
// frame. The previous state is also restored when an exception leaves the guest code.
class GuestFrame {
 public:
  explicit GuestFrame(ThreadState* state)
      : ctx_(*state->context()),
        outer_state_(ThreadState::Get()),
        stack_pointer_(ctx_.r1.u64),
        return_address_(ctx_.lr) {
    ThreadState::Bind(state);
    // The guest may follow its frames back to the thread's first.
    memory::Memory& memory = *state->memory();
    *memory.TranslateVirtual<be_u32*>(ctx_.r1.u32 - kReturnAddressSize) = u32(return_address_);
    *memory.TranslateVirtual<be_u32*>(ctx_.r1.u32 - kFrameSize) = ctx_.r1.u32;
    ctx_.r1.u64 -= kFrameSize;
    ctx_.lr = kHostReturnAddress;
  }
  ~GuestFrame() {
    ctx_.lr = return_address_;
    ctx_.r1.u64 = stack_pointer_;
    ThreadState::Bind(outer_state_);
  }
  GuestFrame(const GuestFrame&) = delete;
  GuestFrame& operator=(const GuestFrame&) = delete;

 private:
  PPCContext& ctx_;
  ThreadState* const outer_state_;
  const u64 stack_pointer_;
  const u64 return_address_;
};

// Where ArgTranslator finds them.
void PutArguments(PPCContext& ctx, memory::Memory* memory, const u64* args, std::size_t count) {
  QEL_ASSERT(count <= kMaxArguments, "more arguments than a guest stack frame holds");
  const std::size_t in_registers = std::min(count, std::size(ArgTranslator::kIntegerRegisters));
  for (std::size_t i = 0; i < in_registers; ++i) {
    (ctx.*ArgTranslator::kIntegerRegisters[i]).u64 = args[i];
  }
  u32 slot = ctx.r1.u32 - kFrameSize + ArgTranslator::kStackArguments;
  for (std::size_t i = in_registers; i < count; ++i, slot += 8) {
    memory::store_and_swap<u64>(memory->TranslateVirtual(slot), args[i]);
  }
}

}  // namespace

PPCFunc* FunctionDispatcher::FindForExecute(u32 guest_address) {
  perf::IncrementCounter(perf::CounterId::kFunctionsDispatched);
  PPCFunc* function = GetFunction(guest_address);
  if (!function) {
    QEL_LOG_ERROR(log::cpu, "Execute({:08X}): function not in function table. {}", guest_address,
                  AdviseOnMissingFunction(guest_address));
  }
  return function;
}

u64 FunctionDispatcher::Execute(ThreadState* state, u32 guest_address, const u64* args,
                                std::size_t arg_count) {
  QEL_PROFILE_ZONE("FunctionDispatcher::Execute");
  PPCContext& ctx = *state->context();
  PutArguments(ctx, memory_, args, arg_count);
  PPCFunc* function = FindForExecute(guest_address);
  if (!function) return kNotExecuted;

  const GuestFrame frame(state);
  const thread::GuestCodeScope guest_code;
  function(ctx, memory_->virtual_membase());
  return ctx.r3.u64;
}

u64 FunctionDispatcher::ExecuteTrap(ThreadState* state, u32 guest_address, const u64* args,
                                    std::size_t arg_count) {
  PPCContext& ctx = *state->context();
  const PPCContext interrupted = ctx;
  const u64 result = Execute(state, guest_address, args, arg_count);
  ctx = interrupted;
  ctx.fpscr.restoreGuestBits(interrupted.fpscr.csr);
  return result;
}

u64 FunctionDispatcher::ExecuteInterrupt(ThreadState* state, u32 guest_address, const u64* args,
                                         std::size_t arg_count) {
  constexpr std::size_t kMaxInterruptArguments = 5;
  QEL_PROFILE_ZONE("FunctionDispatcher::ExecuteInterrupt");
  perf::IncrementCounter(perf::CounterId::kInterruptDispatches);
  std::optional<system::InterruptScope> interrupt(std::in_place);

  PPCContext& ctx = *state->context();
  PutArguments(ctx, memory_, args, std::min(arg_count, kMaxInterruptArguments));
  PPCFunc* function = FindForExecute(guest_address);
  if (!function) return kNotExecuted;

  // An interrupt borrows the thread and must not find its thread-local data.
  auto* pcr = memory_->TranslateVirtual<system::X_KPCR*>(ctx.r13.u32);
  const u32 tls_address = std::exchange(pcr->tls_static_address, 0);
  {
    // The thread counts as running host code throughout: stopped in here, it would keep the lock.
    const GuestFrame frame(state);
    function(ctx, memory_->virtual_membase());
  }
  interrupt.reset();
  if (pcr->deferred_calls.flink) system::RunInterruptCalls();
  pcr->tls_static_address = tls_address;
  return ctx.r3.u64;
}

}  // namespace qel::runtime

/*
 * Turns SIGSEGV and SIGILL into exceptions that installed handlers can resolve. The first Install
 * takes over the signals and the last Uninstall restores the previous actions. For a fault,
 * OnSignal copies the registers into a context and offers it to the handlers in order, then, for
 * guest code, to its SEH scopes. If one takes it, the changed registers are written back and
 * execution resumes from them; otherwise the signal goes to whoever had it before.
 */
#include <qel/logging.h>
#include <qel/platform/exception_handler.h>
#include <qel/thread/host_code.h>
#include <signal.h>
#include <ucontext.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "core/linux/seh_dispatch.h"

namespace qel::arch {
namespace {

struct Slot {
  ExceptionHandler::Handler handler;
  void* data;
  bool operator==(const Slot&) const = default;
};

// Empty slots follow the used ones.
Slot slots[8];

struct HandledSignal {
  int number;
  struct sigaction previous;
};
HandledSignal signals[] = {{SIGSEGV, {}}, {SIGILL, {}}};

// Where the host keeps the registers, in the order of their encoding.
constexpr int kIntRegisters[] = {REG_RAX, REG_RCX, REG_RDX, REG_RBX, REG_RSP, REG_RBP,
                                 REG_RSI, REG_RDI, REG_R8,  REG_R9,  REG_R10, REG_R11,
                                 REG_R12, REG_R13, REG_R14, REG_R15};

HostThreadContext ReadContext(const ucontext_t& host) {
  HostThreadContext context;
  context.rip = host.uc_mcontext.gregs[REG_RIP];
  context.eflags = u32(host.uc_mcontext.gregs[REG_EFL]);
  for (int i = 0; i < 16; ++i) {
    context.int_registers[i] = host.uc_mcontext.gregs[kIntRegisters[i]];
    const auto& xmm = host.uc_mcontext.fpregs->_xmm[i].element;
    // Each half is joined from two 32-bit elements, the lower first: 1 and 2 give 0x200000001.
    context.xmm_registers[i] = {xmm[0] | u64{xmm[1]} << 32, xmm[2] | u64{xmm[3]} << 32};
  }
  return context;
}

void WriteContext(const Exception& exception, ucontext_t& host) {
  const HostThreadContext& context = *exception.thread_context();
  host.uc_mcontext.gregs[REG_RIP] = context.rip;
  host.uc_mcontext.gregs[REG_EFL] = context.eflags;
  for (int i = 0; i < 16; ++i) {
    // Bit i of the mask stands for entry i of kIntRegisters, so a mask of 0x5 writes back RAX and
    // RDX. The instruction pointer and flags are written regardless.
    if (exception.modified_int_registers() >> i & 1) {
      host.uc_mcontext.gregs[kIntRegisters[i]] = context.int_registers[i];
    }
    if (exception.modified_xmm_registers() >> i & 1) {
      const HostVector& value = context.xmm_registers[i];
      auto& xmm = host.uc_mcontext.fpregs->_xmm[i].element;
      xmm[0] = u32(value.low);
      xmm[1] = u32(value.low >> 32);
      xmm[2] = u32(value.high);
      xmm[3] = u32(value.high >> 32);
    }
  }
}

Exception::AccessViolationOperation GetOperation(const ucontext_t& host) {
  constexpr greg_t kPageFault = 14;
  constexpr greg_t kWrite = 1 << 1;
  constexpr greg_t kInstructionFetch = 1 << 4;
  const greg_t error = host.uc_mcontext.gregs[REG_ERR];
  // Only a page fault's error code describes the access: bit 1 set means a write, clear a read.
  // Other traps, such as the one for a non-canonical address, leave the operation unknown.
  if (host.uc_mcontext.gregs[REG_TRAPNO] != kPageFault || error & kInstructionFetch) {
    return Exception::AccessViolationOperation::kUnknown;
  }
  return error & kWrite ? Exception::AccessViolationOperation::kWrite
                        : Exception::AccessViolationOperation::kRead;
}

bool CallHandlers(int signal, const siginfo_t& info, ucontext_t& host) {
  HostThreadContext context = ReadContext(host);
  // Must be read before the scope below marks this thread as running host code.
  const bool in_guest_code = thread::HostCodeDepth() == 0;
  const thread::HostCodeScope host_code;
  Exception exception;
  if (signal == SIGSEGV) {
    exception.InitializeAccessViolation(&context, reinterpret_cast<u64>(info.si_addr),
                                        GetOperation(host));
  } else {
    exception.InitializeIllegalInstruction(&context);
  }
  const auto takes = [&](const Slot& slot) {
    return slot.handler && slot.handler(&exception, slot.data);
  };
  // The first handler that returns true ends the search. SEH scopes come last, and only when the
  // fault interrupted guest code.
  if (std::ranges::any_of(slots, takes) ||
      (in_guest_code && platform::DispatchToSehScope(exception))) {
    // The kernel reloads the registers from this structure when the signal handler returns, so the
    // changes take effect then.
    WriteContext(exception, host);
    return true;
  }
  if (!exception.description().empty()) QEL_FATAL("{}", exception.description());
  return false;
}

void PassOn(int signal, siginfo_t* info, void* host) {
  // The search has no case for a miss: `signal` must be one of those in `signals`, the only ones
  // that OnSignal is set for.
  const struct sigaction& previous =
      std::find_if(std::begin(signals), std::end(signals), [signal](const HandledSignal& handled) {
        return handled.number == signal;
      })->previous;
  // Both kinds of handler share storage in the structure, and this flag tells which one is there.
  if (previous.sa_flags & SA_SIGINFO) {
    previous.sa_sigaction(signal, info, host);
  } else if (previous.sa_handler != SIG_DFL && previous.sa_handler != SIG_IGN) {
    previous.sa_handler(signal);
  } else {
    // The instruction faults again on return and ends the program where the fault is.
    ::signal(signal, SIG_DFL);
    const bool sent_by_a_process = info->si_code <= 0;
    // A signal that was sent has no instruction to repeat it, so it is raised again under the
    // default action.
    if (sent_by_a_process) ::raise(signal);
  }
}

void OnSignal(int signal, siginfo_t* info, void* host) {
  // The interrupted code may be about to read errno, which the handlers can change.
  const int saved_errno = errno;
  // A positive code comes from the kernel. A signal sent by a process has no faulting instruction
  // to resolve, so the handlers are skipped.
  const bool is_fault = info->si_code > 0;
  if (!is_fault || !CallHandlers(signal, *info, *static_cast<ucontext_t*>(host))) {
    PassOn(signal, info, host);
  }
  errno = saved_errno;
}

void TakeSignals() {
  struct sigaction action = {};
  action.sa_sigaction = OnSignal;
  // Handlers may fault again themselves.
  action.sa_flags = SA_SIGINFO | SA_NODEFER;
  for (HandledSignal& signal : signals) ::sigaction(signal.number, &action, &signal.previous);
}

void GiveSignalsBack() {
  for (HandledSignal& signal : signals) ::sigaction(signal.number, &signal.previous, nullptr);
}

}  // namespace

void ExceptionHandler::Install(Handler handler, void* data) {
  if (!slots[0].handler) TakeSignals();
  // Used slots are packed from the front, so the first empty one keeps the order of installation.
  // If none is empty, nothing is stored.
  const auto empty = std::find(std::begin(slots), std::end(slots), Slot{});
  if (empty != std::end(slots)) *empty = {handler, data};
}

void ExceptionHandler::Uninstall(Handler handler, void* data) {
  const auto slot = std::find(std::begin(slots), std::end(slots), Slot{handler, data});
  if (slot == std::end(slots)) return;
  // Closing the gap keeps slots[0] filled as long as any handler remains, which is what Install
  // and the check below rely on.
  std::move(slot + 1, std::end(slots), slot);
  // The shift leaves a copy of the last entry behind, and if the last slot itself is removed, this
  // alone clears it.
  slots[7] = {};
  if (!slots[0].handler) GiveSignalsBack();
}

}  // namespace qel::arch

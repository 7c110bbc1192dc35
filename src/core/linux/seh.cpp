/*
 * Turns a hardware fault in guest code into a jump to the innermost SehScope of the thread.
 * DispatchToSehScope records the fault in thread-local state and changes the saved registers, so
 * that the thread resumes in JumpToInnermostScope, which jumps to the entry of the scope.
 * seh_rethrow passes the recorded fault on as a C++ exception while there is a scope, and
 * otherwise reports it as fatal.
 */
#include <qel/logging.h>
#include <qel/platform/seh.h>

#include <string>
#include <utility>

#include "core/linux/seh_dispatch.h"

namespace qel::platform {
namespace {

using arch::Exception;
using thread::detail::host_code;

// What catch blocks see of a fault.
struct HardwareFault {};

constinit thread_local SehThreadState state;
// Written when the fault happens, because it names the faulting function from the stack.
thread_local std::string description;

[[noreturn]] void JumpToInnermostScope() { _longjmp(host_code.seh.innermost->entry, 1); }

u64 OperationParameter(Exception::AccessViolationOperation operation) {
  using enum Exception::AccessViolationOperation;
  return operation == kRead ? 0 : operation == kWrite ? 1 : 8;
}

}  // namespace

SehThreadState& seh_thread_state() { return state; }

bool& seh_active() { return host_code.seh.active; }

int seh_filter(u32 code, const u64* information) {
  switch (code) {
    case kSehAccessViolation:
    case kSehInPageError:
    case kSehIllegalInstruction:
    case kSehFloatDivideByZero:
    case kSehIntegerDivideByZero:
    case kSehStackOverflow:
      // Assigned as a whole, so that no values of an earlier fault remain. An unlisted code leaves
      // the old record alone.
      state = {.exception_code = code};
      if (information) state = {code, {information[0], information[1]}};
      description.clear();
      return 1;
    default:
      return 0;
  }
}

void seh_rethrow() {
  const thread::HostCodeScope scope;
  if (host_code.seh.innermost) {
    seh_active() = true;
    throw HardwareFault();
  }
  if (!description.empty()) QEL_FATAL("{}", description);
  QEL_FATAL("Unhandled exception 0x{:08X} (0x{:X}, 0x{:X}) in guest code", state.exception_code,
            state.exception_information[0], state.exception_information[1]);
}

// The scopes of a thread form a list through outer_, so they must end in the reverse order of
// their creation.
SehScope::SehScope() : outer_(std::exchange(host_code.seh.innermost, this)) {}

SehScope::~SehScope() { host_code.seh.innermost = outer_; }

bool DispatchToSehScope(Exception& exception) {
  if (!host_code.seh.innermost) return false;
  if (exception.code() == Exception::Code::kAccessViolation) {
    const u64 information[] = {OperationParameter(exception.access_violation_operation()),
                               exception.fault_address()};
    seh_filter(kSehAccessViolation, information);
  } else {
    seh_filter(kSehIllegalInstruction, nullptr);
  }
  // Has to follow seh_filter, which clears the text.
  description = exception.description();

  // The jump happens after the signal handler has returned, which restores the floating-point
  // mode. The stack is aligned as after a call.
  constexpr u32 kRsp = 4;
  u64& stack_pointer = exception.ModifyIntRegister(kRsp);
  // A function expects a stack pointer 8 below a multiple of 16 on entry: 0x7F38 becomes 0x7F28.
  stack_pointer = (stack_pointer & ~u64{15}) - 8;
  exception.set_resume_pc(reinterpret_cast<u64>(JumpToInnermostScope));
  return true;
}

}  // namespace qel::platform

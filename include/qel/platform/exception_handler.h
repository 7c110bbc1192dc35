#pragma once

#include <qel/types.h>

#include <string>
#include <utility>

namespace qel::arch {

struct alignas(16) HostVector {
  u64 low;
  u64 high;
};

// The registers of a thread that faulted, the integer ones in the order of their instruction
// encoding: RAX, RCX, RDX, RBX, RSP, RBP, RSI, RDI, R8 to R15.
struct HostThreadContext {
  u64 rip;
  u32 eflags;
  u64 int_registers[16];
  HostVector xmm_registers[16];
};

// A fault. Only rip, eflags and the registers requested by a Modify function are written back when
// the thread resumes.
class Exception {
 public:
  enum class Code { kInvalidException, kAccessViolation, kIllegalInstruction };
  enum class AccessViolationOperation { kUnknown, kRead, kWrite };

  void InitializeAccessViolation(HostThreadContext* context, u64 fault_address,
                                 AccessViolationOperation operation) {
    code_ = Code::kAccessViolation;
    thread_context_ = context;
    fault_address_ = fault_address;
    access_violation_operation_ = operation;
  }
  void InitializeIllegalInstruction(HostThreadContext* context) {
    code_ = Code::kIllegalInstruction;
    thread_context_ = context;
  }

  Code code() const { return code_; }
  HostThreadContext* thread_context() const { return thread_context_; }
  u64 pc() const { return thread_context_->rip; }
  void set_resume_pc(u64 pc) { thread_context_->rip = pc; }

  u64 fault_address() const { return fault_address_; }
  AccessViolationOperation access_violation_operation() const {
    return access_violation_operation_;
  }

  // A handler that cannot repair a fault but can explain it sets a description and returns false.
  const std::string& description() const { return description_; }
  void set_description(std::string description) { description_ = std::move(description); }

  u64& ModifyIntRegister(u32 index) {
    modified_int_registers_ |= u16(1u << index);
    return thread_context_->int_registers[index];
  }
  HostVector& ModifyXmmRegister(u32 index) {
    modified_xmm_registers_ |= u16(1u << index);
    return thread_context_->xmm_registers[index];
  }
  u16 modified_int_registers() const { return modified_int_registers_; }
  u16 modified_xmm_registers() const { return modified_xmm_registers_; }

 private:
  Code code_ = Code::kInvalidException;
  HostThreadContext* thread_context_ = nullptr;
  u16 modified_int_registers_ = 0;
  u16 modified_xmm_registers_ = 0;
  u64 fault_address_ = 0;
  AccessViolationOperation access_violation_operation_ = AccessViolationOperation::kUnknown;
  std::string description_;
};

// The process's fault handlers, at most eight. They run on the faulting thread, in the order of
// their installation, until one returns true; the thread then resumes. An unhandled fault in guest
// code enters the innermost SEH_TRY. Otherwise it ends the program with its description, or without
// one is passed to the previously installed signal handler. Handlers may lock, allocate and fault
// again, because runtime code never touches guest memory while it holds a lock that they need.
//
// Install and Uninstall are for set-up and shutdown and are not locked.
class ExceptionHandler {
 public:
  using Handler = bool (*)(Exception* exception, void* data);

  static void Install(Handler handler, void* data);
  static void Uninstall(Handler handler, void* data);
};

}  // namespace qel::arch

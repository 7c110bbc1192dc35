#pragma once

#include <qel/thread/host_code.h>
#include <qel/types.h>
#include <setjmp.h>

// Structured exception handling for recompiled code: a hardware fault in guest code enters the
// catch block of the innermost SEH_TRY, as a C++ exception does.
//
// The compiler assumes that loads and stores do not throw, so nothing can be thrown from the
// faulting instruction. The fault handler jumps back to the start of the scope, and the exception
// is thrown from there. Only guest frames are skipped, and they own no host resources.
namespace qel::platform {

inline constexpr u32 kSehAccessViolation = 0xC0000005;
inline constexpr u32 kSehInPageError = 0xC0000006;
inline constexpr u32 kSehIllegalInstruction = 0xC000001D;
inline constexpr u32 kSehFloatDivideByZero = 0xC000008E;
inline constexpr u32 kSehIntegerDivideByZero = 0xC0000094;
inline constexpr u32 kSehStackOverflow = 0xC00000FD;

// The last fault that was recorded on this thread.
struct SehThreadState {
  u32 exception_code = 0;
  // For an access violation: the operation (0 read, 1 write, 8 other) and the host address.
  u64 exception_information[2] = {};
};
SehThreadState& seh_thread_state();

// Whether the exception that the catch blocks are passing on is the recorded fault.
bool& seh_active();

// Records the fault and returns 1 if guest scopes handle its code; returns 0 otherwise.
// `information` is null or points to two parameters.
int seh_filter(u32 code, const u64* information);

// Raises the recorded fault in the innermost scope. Without a scope, ends the program with the
// fault's "[FATAL]" line.
[[noreturn]] void seh_rethrow();

// One SEH_TRY. Its functions are not inlined, because a fiber may leave a scope on another thread
// than it entered it on.
class SehScope {
 public:
  SehScope();
  ~SehScope();
  SehScope(const SehScope&) = delete;
  SehScope& operator=(const SehScope&) = delete;

  jmp_buf entry;

 private:
  SehScope* const outer_;
};

}  // namespace qel::platform

#define SEH_TRY                           \
  try {                                   \
    ::qel::platform::SehScope seh_scope_; \
    if (_setjmp(seh_scope_.entry)) ::qel::platform::seh_rethrow();
#define SEH_CATCH_ALL \
  }                   \
  catch (...)
#define SEH_RETHROW                                                    \
  do {                                                                 \
    if (::qel::platform::seh_active()) ::qel::platform::seh_rethrow(); \
    throw;                                                             \
  } while (0)
#define SEH_END

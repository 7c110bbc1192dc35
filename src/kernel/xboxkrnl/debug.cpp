/*
 * Handles the guest's requests to stop: breakpoints, exceptions, raised statuses and bug checks.
 * Most of them end in a log entry followed by a host breakpoint, while a bug check is a fatal
 * error. The exception that carries a thread name is picked out first and just names the thread.
 */
#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/ppc/export.h>
#include <qel/system/xthread.h>

#include "kernel/xboxkrnl/guest_types.h"

// Breakpoints, raised exceptions and bug checks.

namespace qel::kernel::xboxkrnl {
namespace {

struct X_EXCEPTION_RECORD {
  be_u32 code;
  be_u32 flags;
  be_u32 nested_record;
  be_u32 address;
  be_u32 parameter_count;
  be_u32 parameters[15];
};
static_assert(sizeof(X_EXCEPTION_RECORD) == 80);

// Not an error: debuggers take a thread's name from it.
constexpr u32 kSetThreadName = 0x406D1388;

// The second parameter is the guest address of the name and the third the thread's ID, where
// 0xFFFFFFFF stands for the caller. The current thread is retained so that both branches yield an
// owning reference. An unknown thread or a null name changes nothing.
void SetThreadName(const X_EXCEPTION_RECORD& record) {
  constexpr u32 kCallingThread = 0xFFFFFFFF;
  const auto* const name = FromGuest<const char>(record.parameters[1]);
  const u32 thread_id = record.parameters[2];
  const auto thread = thread_id == kCallingThread
                          ? system::retain_object(system::XThread::GetCurrentThread())
                          : system::kernel_state()->GetThreadByID(thread_id);
  if (thread && name) thread->set_name(name);
}

// The log is flushed first because the process may not continue after the breakpoint, and the
// reason would be lost.
void Break(std::string_view reason) {
  QEL_LOG_ERROR(log::krnl, "{}", reason);
  FlushLogging();
  debug::Break();
}

}  // namespace

void DbgBreakPoint_entry() { Break("The title reached a breakpoint"); }
QEL_EXPORT(DbgBreakPoint)

void DbgBreakPointWithStatus_entry(u32 status) {
  Break(fmt::format("The title reached a breakpoint with the status {:08X}", status));
}
QEL_EXPORT(DbgBreakPointWithStatus)

void RtlRaiseException_entry(MappedPtr<X_EXCEPTION_RECORD> record) {
  if (record->code == kSetThreadName) return SetThreadName(*record);
  Break(fmt::format("The title raised the exception {:08X} at {:08X}", u32{record->code},
                    u32{record->address}));
}
QEL_EXPORT(RtlRaiseException)

void RtlRaiseStatus_entry(X_STATUS status) {
  Break(fmt::format("The title raised the status {:08X}", status));
}
QEL_EXPORT(RtlRaiseStatus)

void KeBugCheckEx_entry(u32 code, u32 parameter1, u32 parameter2, u32 parameter3, u32 parameter4) {
  // An attached debugger gets control here, before the fatal error is reported.
  if (debug::IsDebuggerAttached()) debug::Break();
  QEL_FATAL("The title stopped the console: {:08X} ({:08X}, {:08X}, {:08X}, {:08X})", code,
            parameter1, parameter2, parameter3, parameter4);
}
QEL_EXPORT(KeBugCheckEx)

void KeBugCheck_entry(u32 code) { KeBugCheckEx_entry(code, 0, 0, 0, 0); }
QEL_EXPORT(KeBugCheck)

}  // namespace qel::kernel::xboxkrnl

#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/user_module.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <mutex>

#include "kernel/guest_access.h"

// Each task runs at once on a guest thread of its own. Tasks are not tracked, so they all get the
// same handle.

namespace qel::kernel::xam {
namespace {

using system::XThread;

constexpr u32 kTaskHandle = 12345;

u32 TaskStackSize() {
  constexpr u32 kPageSize = 0x1000;
  u32 size = 0;
  if (const auto executable = system::kernel_state()->GetExecutableModule()) {
    executable->GetOptHeader(runtime::xex2_header_keys::kDefaultStackSize, &size);
  }
  return std::max(round_up(size, kPageSize), XThread::kMinimumStackSize);
}

}  // namespace

X_STATUS XamTaskSchedule_entry(u32 routine, u32 message, u32, MappedPtr<be_u32> handle_out) {
  StoreResult(handle_out, kTaskHandle);
  system::KernelState* const kernel = system::kernel_state();
  std::unique_lock lock = thread::global_critical_region::Acquire();
  const auto thread = system::make_object<XThread>(kernel, TaskStackSize(), 0, routine, message, 0,
                                                   /*guest_thread=*/true);
  // The title never sees this thread's handle.
  kernel->object_table()->Hide(thread.get());
  lock.unlock();
  const X_STATUS result = thread->Create();
  // A running thread keeps itself alive.
  thread->ReleaseHandle();
  if (status::Failed(result)) {
    QEL_LOG_ERROR(log::krnl, "XAM task creation failed: {:08X}", result);
    return result;
  }
  QEL_LOG_DEBUG(log::krnl, "XAM task ({:08X}) scheduled asynchronously", routine);
  return status::kSuccess;
}
QEL_EXPORT(XamTaskSchedule)

bool XamTaskShouldExit_entry() { return false; }
QEL_EXPORT(XamTaskShouldExit)

X_RESULT XamTaskCloseHandle_entry(u32 handle) {
  QEL_LOG_DEBUG(log::krnl, "XamTaskCloseHandle({:#x}) - stub", handle);
  return error::kSuccess;
}
QEL_EXPORT(XamTaskCloseHandle)

}  // namespace qel::kernel::xam

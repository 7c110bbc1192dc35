/*
 * Stores the results of overlapped calls in guest records, signals their events and queues their
 * completion routines. The immediate calls do so on the calling thread. The deferred ones mark the
 * record as pending and append a closure to dispatch_queue_, which one host thread drains in
 * order. Each closure queued here gets an entry in deferred_calls_ under the same lock, so the
 * front entry belongs to the closure that is running, and FinishDeferredCall relies on that. The
 * global critical region guards both containers, and the dispatch thread gives it up while it
 * waits or runs a closure.
 */
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/thread_state.h>
#include <qel/system/xevent.h>
#include <qel/system/xmemory.h>
#include <qel/system/xoverlapped.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <chrono>
#include <exception>
#include <ranges>
#include <utility>

// The part of the kernel state that completes overlapped calls: immediately, or deferred on a
// dispatch thread.

namespace qel::system {
namespace {

using thread::global_critical_region;

constexpr u32 kDispatchStackSize = 0x20000;
// Titles expect such calls to take some time, and some read the result only if it arrives late.
constexpr std::chrono::milliseconds kDeferredDelay(100);

u32 CallingThreadHandle() { return XThread::IsInThread() ? XThread::GetCurrentThreadHandle() : 0; }

}  // namespace

void KernelState::CompleteOverlapped(u32 overlapped, u32 result) {
  CompleteOverlappedEx(overlapped, result, result, 0);
}

// The record's context must already hold the handle of the thread that made the request, because
// the completion routine is queued to that thread.
void KernelState::CompleteOverlappedEx(u32 overlapped, u32 result, u32 extended_error, u32 length) {
  auto* record = memory_->TranslateVirtual<XAM_OVERLAPPED*>(overlapped);
  // These fields are read up front, as the record can't be relied on once the result is stored.
  const u32 event_handle = XOverlappedGetEvent(record);
  const u32 thread_handle = XOverlappedGetContext(record);
  const u32 routine = XOverlappedGetCompletionRoutine(record);
  // The extended error and length go in before the result, so that a title polling the result
  // finds them complete.
  XOverlappedSetExtendedError(record, extended_error);
  XOverlappedSetLength(record, length);
  {
    // A title that polls the result may start its next request with the same event at once. The
    // lock makes that request reset the event after it is set here.
    const auto lock = global_critical_region::Acquire();
    // The guest may free the record from here on.
    XOverlappedSetResult(record, result);
    if (const auto event = object_table_.LookupObject<XEvent>(event_handle)) event->Set(0, false);
  }
  // The lock is no longer held here, and only the locals are used. The routine gets the record's
  // guest address, not the host pointer.
  if (!routine) return;
  if (const auto thread = object_table_.LookupObject<XThread>(thread_handle)) {
    thread->EnqueueApc(routine, result, length, overlapped);
  }
}

void KernelState::CompleteOverlappedImmediate(u32 overlapped, u32 result) {
  // The result doubles as the extended error, and a failure also sets the length: result 5 gives
  // extended error 5 and length 0xFFFFFFFF, while result 0 gives 0 and 0.
  CompleteOverlappedImmediateEx(overlapped, result, result, result ? 0xFFFFFFFF : 0);
}

void KernelState::CompleteOverlappedImmediateEx(u32 overlapped, u32 result, u32 extended_error,
                                                u32 length) {
  // CompleteOverlappedEx reads the target thread of the completion routine from this field, so it
  // has to be filled first.
  XOverlappedSetContext(memory_->TranslateVirtual<XAM_OVERLAPPED*>(overlapped),
                        CallingThreadHandle());
  CompleteOverlappedEx(overlapped, result, extended_error, length);
}

void KernelState::CompleteOverlappedDeferred(Callback completion, u32 overlapped, u32 result,
                                             Callback pre, Callback post) {
  CompleteOverlappedDeferredEx(std::move(completion), overlapped, result, result, 0, std::move(pre),
                               std::move(post));
}

void KernelState::CompleteOverlappedDeferredEx(Callback completion, u32 overlapped, u32 result,
                                               u32 extended_error, u32 length, Callback pre,
                                               Callback post) {
  // The fixed outcome is copied into a closure of the general form, since it is needed long after
  // this call has returned.
  CompleteOverlappedDeferredEx(
      [=, completion = std::move(completion)](u32& extended_error_out, u32& length_out) {
        // Called without a test, so unlike pre and post it must not be empty.
        completion();
        extended_error_out = extended_error;
        length_out = length;
        return result;
      },
      overlapped, std::move(pre), std::move(post));
}

void KernelState::CompleteOverlappedDeferred(std::function<u32()> completion, u32 overlapped,
                                             Callback pre, Callback post) {
  CompleteOverlappedDeferredEx(
      [completion = std::move(completion)](u32& extended_error, u32& length) {
        length = 0;
        // One value serves as both: a completion that returns 5 yields result 5, extended error 5
        // and length 0.
        return extended_error = completion();
      },
      overlapped, std::move(pre), std::move(post));
}

void KernelState::CompleteOverlappedDeferredEx(Completion completion, u32 overlapped, Callback pre,
                                               Callback post) {
  QEL_LOG_DEBUG(log::sys, "CompleteOverlappedDeferredEx: queuing for overlapped {:08X}",
                overlapped);
  // Everything is captured by value, because the closure runs later on the dispatch thread.
  auto complete = [=, this, completion = std::move(completion), pre = std::move(pre),
                   post = std::move(post)] {
    QEL_LOG_DEBUG(log::sys, "Deferred overlapped {:08X}: running pre_callback", overlapped);
    if (pre) pre();
    QEL_LOG_DEBUG(log::sys, "Deferred overlapped {:08X}: sleeping {}ms", overlapped,
                  kDeferredDelay.count());
    // The sleep holds up the whole queue, though not the lock. Three calls queued together
    // complete after at least 100, 200 and 300 ms.
    thread::Sleep(kDeferredDelay);
    QEL_LOG_DEBUG(log::sys, "Deferred overlapped {:08X}: running completion", overlapped);
    u32 extended_error = 0;
    u32 length = 0;
    const u32 result = completion(extended_error, length);
    QEL_LOG_DEBUG(log::sys, "Deferred overlapped {:08X}: completing with result {:08X}", overlapped,
                  result);
    // The record is completed before the call counts as finished, so whoever waits for the event
    // from FindDeferredCall finds the result in place.
    CompleteOverlappedEx(overlapped, result, extended_error, length);
    FinishDeferredCall();
    // The call already counts as finished here, so a waiter may run before or during post.
    if (!post) return;
    QEL_LOG_DEBUG(log::sys, "Deferred overlapped {:08X}: running post_callback", overlapped);
    post();
  };
  auto* record = memory_->TranslateVirtual<XAM_OVERLAPPED*>(overlapped);
  // Held until the closure is queued. Otherwise the dispatch thread could complete the record
  // first, and the pending mark would then overwrite the final result.
  const auto lock = global_critical_region::Acquire();
  XOverlappedSetContext(record, CallingThreadHandle());
  XOverlappedSetResult(record, error::kIoPending);
  // It may still be set from its last use, and would end a wait for this request at once.
  if (const auto event = object_table_.LookupObject<XEvent>(XOverlappedGetEvent(record))) {
    event->Reset();
  }
  // Its handle lets the termination of the title end the waits for it.
  const auto is_finished = make_object<XEvent>(this, XEvent::FirstHandle::kLater);
  is_finished->Initialize(true, false);
  object_table_.AddHiddenHandle(is_finished.get());
  deferred_calls_.push_back({overlapped, is_finished});
  dispatch_queue_.push_back(std::move(complete));
  dispatch_wake_.notify_one();
}

// Must be called once for each closure, in queue order, since it takes the front entry without
// checking whose it is.
void KernelState::FinishDeferredCall() {
  const auto lock = global_critical_region::Acquire();
  // Moved out first, so that the event outlives the erased entry.
  const object_ref<XEvent> is_finished = std::move(deferred_calls_.front().is_finished);
  deferred_calls_.erase(deferred_calls_.begin());
  is_finished->Set(0, false);
  is_finished->ReleaseHandle();
}

// Searches from the newest entry: with calls queued for records A, B and A, a search for A finds
// the third. The result is null if no call is outstanding, and the reference stays valid after the
// call finishes.
object_ref<XEvent> KernelState::FindDeferredCall(u32 overlapped) {
  const auto lock = global_critical_region::Acquire();
  // The title may have used the record again.
  for (const DeferredCall& call : deferred_calls_ | std::views::reverse) {
    if (call.overlapped == overlapped) return call.is_finished;
  }
  return nullptr;
}

void KernelState::StartDispatchThread() {
  if (dispatch_running_) return;
  // Set before the thread exists, because its loop returns at once when it finds the flag false.
  dispatch_running_ = true;
  dispatch_thread_ =
      make_object<XHostThread>(this, kDispatchStackSize, 0, [this] { return RunDispatchThread(); });
  dispatch_thread_->set_name("Kernel Dispatch");
  const X_STATUS status = dispatch_thread_->Create();
  if (status::Failed(status)) {
    QEL_FATAL("Failed to create kernel dispatch thread (status {:#x})", status);
  }
}

void KernelState::StopDispatchThread() {
  if (!dispatch_running_) return;
  {
    const auto lock = global_critical_region::Acquire();
    // Changed under the lock, so that the dispatch thread can't miss the wakeup between testing
    // the flag and going to sleep.
    dispatch_running_ = false;
    dispatch_wake_.notify_one();
  }
  // Waits without the lock, which the thread needs to finish its current item and to leave its own
  // wait.
  dispatch_thread_->Wait();
}

int KernelState::RunDispatchThread() {
  auto lock = global_critical_region::Acquire();
  while (true) {
    dispatch_wake_.wait(lock, [this] { return !dispatch_queue_.empty() || !dispatch_running_; });
    // Tested before the queue is looked at, so items still queued at the stop are not run.
    if (!dispatch_running_) return 0;
    std::function<void()> item = std::move(dispatch_queue_.front());
    dispatch_queue_.pop_front();
    const std::size_t remaining = dispatch_queue_.size();
    // Items sleep and take the lock themselves, and other threads must be able to queue more
    // meanwhile.
    lock.unlock();
    QEL_LOG_NOISY_DEBUG(log::sys, "Dispatch thread processing queued item ({} remaining)",
                        remaining);
    // An exception could skip FinishDeferredCall and leave deferred_calls_ out of step with the
    // queue, so it is treated as fatal.
    try {
      item();
    } catch (const std::exception& error) {
      QEL_FATAL("Dispatch thread: deferred completion threw '{}'", error.what());
    } catch (...) {
      QEL_FATAL("Dispatch thread: deferred completion threw non-std exception");
    }
    QEL_LOG_NOISY_DEBUG(log::sys, "Dispatch thread completed item");
    // Destroys the closure and what it captured while the lock is still free.
    item = nullptr;
    lock.lock();
  }
}

// The guest's kernel reads from the processor whether a deferred call runs on it.
DPCImpersonationScope KernelState::BeginDPCImpersonation() {
  constexpr u8 kDispatchLevel = 2;
  auto* processor = memory_->TranslateVirtual<X_KPCR*>(runtime::current_ppc_context()->r13.u32);
  processor->in_dpc = 1;
  // The former level travels in the scope, and EndDPCImpersonation puts it back. The in_dpc flag
  // is not saved but simply cleared there, so scopes must not be nested.
  return {std::exchange(processor->current_irql, kDispatchLevel)};
}

void KernelState::EndDPCImpersonation(const DPCImpersonationScope& scope) {
  auto* processor = memory_->TranslateVirtual<X_KPCR*>(runtime::current_ppc_context()->r13.u32);
  processor->in_dpc = 0;
  processor->current_irql = scope.previous_irql;
}

}  // namespace qel::system

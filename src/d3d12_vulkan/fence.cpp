/*
 * Signals enter a list with the serial last submitted at that moment. Reads take off those whose
 * serial has completed, and waits turn a value into a serial for the queue to wait on.
 */
#include "d3d12_vulkan/fence.h"

#include <qel/thread/wait.h>

namespace qel::d3d12_vulkan {

void Fence::QueueSignal(u64 value) {
  // Drops the completed signals of a fence that nobody reads.
  GetCompletedValue();
  Queue& queue = device().queue();
  const std::lock_guard lock(queue.fence_mutex());
  queued_signals_.push_back({queue.last_serial(), value});
  queue.fence_changed().notify_all();
}

u64 Fence::GetCompletedValue() {
  Queue& queue = device().queue();
  const u64 completed_serial = queue.GetCompletedSerial();
  if (queue.is_lost()) return UINT64_MAX;
  const std::lock_guard lock(queue.fence_mutex());
  while (!queued_signals_.empty() && queued_signals_.front().serial <= completed_serial) {
    completed_value_ = queued_signals_.front().value;
    queued_signals_.pop_front();
  }
  return completed_value_;
}

HRESULT Fence::SetEventOnCompletion(u64 value, thread::Event* event) {
  device().queue().Wait(AwaitQueuedSignal(value));
  // Set only after the blocking wait above, on the calling thread.
  if (event) event->Set();
  return S_OK;
}

u64 Fence::AwaitQueuedSignal(u64 value) {
  Queue& queue = device().queue();
  std::unique_lock lock(queue.fence_mutex());
  while (completed_value_ < value && !queue.is_lost()) {
    for (const Signal& signal : queued_signals_) {
      // The first match is the earliest queued: with 3 and 7 pending, a wait for 5 returns the
      // serial of 7.
      if (signal.value >= value) return signal.serial;
    }
    queue.fence_changed().wait(lock);
  }
  return 0;
}

}  // namespace qel::d3d12_vulkan

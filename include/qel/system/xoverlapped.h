#pragma once

#include <qel/memory/byte_order.h>
#include <qel/system/guest_records.h>
#include <qel/types.h>

#include <atomic>

// Accessors for the record of an asynchronous call, which is in guest memory.
namespace qel::system {

// A title may poll the result without waiting, so it becomes visible after all earlier stores.
inline void XOverlappedSetResult(XAM_OVERLAPPED* overlapped, u32 result) {
  std::atomic_ref(reinterpret_cast<u32&>(overlapped->result))
      .store(byte_swap(result), std::memory_order_release);
}
inline void XOverlappedSetLength(XAM_OVERLAPPED* overlapped, u32 length) {
  overlapped->length = length;
}
inline void XOverlappedSetExtendedError(XAM_OVERLAPPED* overlapped, u32 error) {
  overlapped->extended_error = error;
}
inline u32 XOverlappedGetContext(const XAM_OVERLAPPED* overlapped) { return overlapped->context; }
inline void XOverlappedSetContext(XAM_OVERLAPPED* overlapped, u32 thread_handle) {
  overlapped->context = thread_handle;
}
inline u32 XOverlappedGetEvent(const XAM_OVERLAPPED* overlapped) { return overlapped->event; }
inline u32 XOverlappedGetCompletionRoutine(const XAM_OVERLAPPED* overlapped) {
  return overlapped->completion_routine;
}

}  // namespace qel::system

/*
 * Creates notification listeners for a title and lets it poll them. Both creation exports end in
 * one shared function, which returns the new listener's handle. The title then passes that handle
 * to the polling call, which removes one notification at a time and copies its id and data into
 * guest memory. The remaining UI calls do nothing.
 */
#include <qel/kernel/xam.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/xnotifylistener.h>

#include <algorithm>

#include "kernel/guest_access.h"

// Listeners, through which a title hears of system events.

namespace qel::kernel::xam {

using system::XNotifyListener;

// `is_system` is only logged and does not affect the listener.
u32 plXamNotifyCreateListener(u64 mask, u32 is_system, u32 max_version) {
  constexpr u32 kNewestVersion = 10;
  const auto listener = system::make_object<XNotifyListener>(system::kernel_state());
  // Versions above 10 are lowered to 10, so a request for 12 gives 10 while 7 stays 7. The log
  // shows the value that the listener holds.
  listener->Initialize(mask, std::min(max_version, kNewestVersion));
  QEL_LOG_DEBUG(
      log::krnl,
      "XamNotifyCreateListener(mask={:#018x}, is_system={}, max_version={}) -> handle={:08X}", mask,
      is_system, listener->max_version(), listener->handle());
  return listener->handle();
}

u32 XamNotifyCreateListener_entry(u64 mask, u32 max_version) {
  return plXamNotifyCreateListener(mask, 0, max_version);
}
QEL_EXPORT(XamNotifyCreateListener)

u32 XamNotifyCreateListenerInternal_entry(u64 mask, u32 is_system, u32 max_version) {
  return plXamNotifyCreateListener(mask, is_system, max_version);
}
QEL_EXPORT(XamNotifyCreateListenerInternal)

// Takes the oldest notification with the id `match_id`, or the oldest of all if that is 0.
bool XNotifyGetNext_entry(u32 handle, u32 match_id, MappedPtr<be_u32> id_out,
                          MappedPtr<be_u32> data_out) {
  // Both outputs are cleared before the handle is looked up, so a title that ignores the result
  // reads zeros and not leftovers from an earlier call.
  StoreResult(data_out, 0);
  // Without a place for the id, nothing is dequeued and no notification is lost.
  if (!id_out) return false;
  *id_out = 0;
  const auto listener = LookupObject<XNotifyListener>(handle);
  if (!listener) return false;
  u32 id = match_id;
  u32 data = 0;
  // The first overload takes the id by value and leaves `id` at `match_id`. The second takes a
  // pointer and fills in the id that it found.
  const bool taken = match_id ? listener->DequeueNotification(match_id, &data)
                              : listener->DequeueNotification(&id, &data);
  if (!taken) return false;
  *id_out = id;
  StoreResult(data_out, data);
  QEL_LOG_NOISY_DEBUG(log::krnl, "XNotifyGetNext({:08X}, {:08X}) -> id={:#x}, param={}", handle,
                      match_id, id, data);
  return true;
}
QEL_EXPORT(XNotifyGetNext)

X_RESULT XNotifyDelayUI_entry() { return error::kSuccess; }
QEL_EXPORT(XNotifyDelayUI)

void XNotifyPositionUI_entry() {}
QEL_EXPORT(XNotifyPositionUI)

}  // namespace qel::kernel::xam

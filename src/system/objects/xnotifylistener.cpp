/*
 * Queues notifications for a guest listener and keeps an event set while the queue holds any.
 * Initialize stores the filter and registers the listener; notifications then enter through
 * EnqueueNotification and leave through either form of DequeueNotification. Queue and event change
 * together under the global critical region, so the two always agree for whoever holds it.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xnotifylistener.h>
#include <qel/thread/mutex.h>
#include <qel/thread/wait.h>

#include <algorithm>

namespace qel::system {

using thread::global_critical_region;

XNotifyListener::XNotifyListener(KernelState* kernel_state)
    : XObject(kernel_state, kObjectType), pending_(thread::Event::CreateManualResetEvent(false)) {}

XNotifyListener::~XNotifyListener() = default;

void XNotifyListener::Initialize(u64 mask, u32 max_version) {
  // The filter must be in place before the registration, after which notifications may arrive.
  mask_ = mask;
  max_version_ = max_version;
  kernel_state()->RegisterNotifyListener(this);
}

void XNotifyListener::OnHandlesClosed() { kernel_state()->UnregisterNotifyListener(this); }

void XNotifyListener::EnqueueNotification(u32 id, u32 data) {
  // Bits 25 to 30 select the area and bits 16 to 24 hold the version. The id 0x02010005 has area 1
  // and version 1, so it passes if bit 1 of the mask is set and max_version_ is at least 1.
  const u32 area = (id >> 25) & 0x3F;
  const u32 version = (id >> 16) & 0x1FF;
  if ((mask_ >> area & 1) == 0 || version > max_version_) return;
  const auto lock = global_critical_region::Acquire();
  notifications_.push_back({id, data});
  pending_->Set();
}

bool XNotifyListener::DequeueNotification(u32* id, u32* data) {
  const auto lock = global_critical_region::Acquire();
  if (notifications_.empty()) return false;
  *id = notifications_.front().id;
  // The region is entered a second time while still held, so nobody can take the front entry in
  // between.
  return DequeueNotification(*id, data);
}

bool XNotifyListener::DequeueNotification(u32 id, u32* data) {
  const auto lock = global_critical_region::Acquire();
  const auto found = std::ranges::find(notifications_, id, &Notification::id);
  if (found == notifications_.end()) return false;
  *data = found->data;
  notifications_.erase(found);
  // The event is reset by hand, so waits leave it set until the last entry is gone.
  if (notifications_.empty()) pending_->Reset();
  return true;
}

bool XNotifyListener::Save(stream::ByteStream* stream) {
  if (!SaveObject(stream)) return false;
  stream->Write(mask_);
  stream->Write(max_version_);
  const auto lock = global_critical_region::Acquire();
  stream->Write(u32(notifications_.size()));
  for (const Notification& notification : notifications_) stream->Write(notification);
  return true;
}

object_ref<XNotifyListener> XNotifyListener::Restore(KernelState* kernel_state,
                                                     stream::ByteStream* stream) {
  auto listener = make_object<XNotifyListener>(kernel_state);
  if (!listener->RestoreObject(stream)) return nullptr;
  const u64 mask = stream->Read<u64>();
  // Replaying the entries through the filter also sets the event again, which is why Save does not
  // write its state.
  listener->Initialize(mask, stream->Read<u32>());
  for (u32 left = stream->Read<u32>(); left > 0; --left) {
    const auto [id, data] = stream->Read<Notification>();
    listener->EnqueueNotification(id, data);
  }
  return listener;
}

thread::WaitHandle* XNotifyListener::GetWaitHandle() { return pending_.get(); }

}  // namespace qel::system

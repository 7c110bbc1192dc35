#pragma once

#include <qel/system/xobject.h>

#include <deque>
#include <memory>

namespace qel::thread {
class Event;
}

namespace qel::system {

// Queues the notifications that the guest subscribed to, and is signalled while the queue is not
// empty. An id contains its area and the system version that introduced it.
class XNotifyListener : public XObject {
 public:
  static constexpr Type kObjectType = Type::kNotifyListener;

  explicit XNotifyListener(KernelState* kernel_state);
  ~XNotifyListener() override;

  // One bit of the mask for each area. Registers the listener, until its last handle is closed.
  void Initialize(u64 mask, u32 max_version);
  u64 mask() const { return mask_; }
  u32 max_version() const { return max_version_; }

  // Drops notifications that the guest did not subscribe to.
  void EnqueueNotification(u32 id, u32 data);
  // The oldest, or the oldest with that id. False when there is none.
  bool DequeueNotification(u32* id, u32* data);
  bool DequeueNotification(u32 id, u32* data);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XNotifyListener> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  thread::WaitHandle* GetWaitHandle() override;

 private:
  struct Notification {
    u32 id;
    u32 data;
  };

  void OnHandlesClosed() override;

  u64 mask_ = 0;
  u32 max_version_ = 0;
  const std::unique_ptr<thread::Event> pending_;
  std::deque<Notification> notifications_;  // guarded by the global critical region
};

}  // namespace qel::system

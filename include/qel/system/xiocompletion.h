#pragma once

#include <qel/system/xobject.h>

#include <deque>
#include <memory>
#include <mutex>

namespace qel::thread {
class Event;
}

namespace qel::system {

// A queue of finished transfers, which threads take out one by one.
class XIOCompletion : public XObject {
 public:
  static constexpr Type kObjectType = Type::kIOCompletion;

  struct Packet {
    u32 key;          // identifies the file among those of one port
    u32 apc_context;  // identifies the transfer among those of one file
    X_STATUS status;
    u32 byte_count;
  };

  explicit XIOCompletion(KernelState* kernel_state, FirstHandle first_handle = FirstHandle::kNow);
  ~XIOCompletion() override;

  void Queue(const Packet& packet);
  // Removes the oldest packet. Waits for one like XObject::Wait, and returns that result. If the
  // thread is terminated during the wait, the caller's reference leaks: a port rarely outlives the
  // threads that serve it.
  X_STATUS Remove(const u64* timeout, Packet* packet_out);

  thread::WaitHandle* GetWaitHandle() override;

 private:
  std::mutex mutex_;
  std::deque<Packet> packets_;                      // guarded by mutex_
  const std::unique_ptr<thread::Event> available_;  // set while there are packets
};

}  // namespace qel::system

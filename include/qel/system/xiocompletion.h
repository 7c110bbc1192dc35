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
    u32 key;          // tells the files of one port apart
    u32 apc_context;  // tells the transfers of one file apart
    X_STATUS status;
    u32 byte_count;
  };

  explicit XIOCompletion(KernelState* kernel_state);
  ~XIOCompletion() override;

  void Queue(const Packet& packet);
  // Takes the oldest packet. Waits for one as XObject::Wait does, whose result it gives. When that
  // ends the thread, the caller's reference leaks: a port hardly outlives the threads that serve
  // it.
  X_STATUS Remove(const u64* timeout, Packet* packet_out);

  thread::WaitHandle* GetWaitHandle() override;

 private:
  std::mutex mutex_;
  std::deque<Packet> packets_;                      // guarded by mutex_
  const std::unique_ptr<thread::Event> available_;  // set while there are packets
};

}  // namespace qel::system

/*
 * Queues completion packets, first in, first out. `available_` is signaled just while `packets_`
 * has any, since both change together under `mutex_`.
 */
#include <qel/status.h>
#include <qel/system/xiocompletion.h>
#include <qel/thread/wait.h>

namespace qel::system {

XIOCompletion::XIOCompletion(KernelState* kernel_state, FirstHandle first_handle)
    : XObject(kernel_state, kObjectType, first_handle),
      available_(thread::Event::CreateManualResetEvent(false)) {}

XIOCompletion::~XIOCompletion() = default;

void XIOCompletion::Queue(const Packet& packet) {
  std::lock_guard lock(mutex_);
  packets_.push_back(packet);
  available_->Set();
}

X_STATUS XIOCompletion::Remove(const u64* timeout, Packet* packet_out) {
  while (true) {
    // Waits without the mutex, which Queue needs to add a packet. One packet can wake several
    // threads, and those that find the queue empty wait again.
    const X_STATUS result = Wait(timeout);
    if (result != status::kSuccess) return result;
    std::lock_guard lock(mutex_);
    if (packets_.empty()) continue;  // another thread was faster
    *packet_out = packets_.front();
    packets_.pop_front();
    if (packets_.empty()) available_->Reset();
    return status::kSuccess;
  }
}

thread::WaitHandle* XIOCompletion::GetWaitHandle() { return available_.get(); }

}  // namespace qel::system

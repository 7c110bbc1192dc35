#pragma once

#include <qel/system/xobject.h>
#include <qel/thread/host_code.h>
#include <qel/thread/wait.h>

#include <mutex>

namespace qel::system {

// Spans a change of an object's signal state, and then publishes the state. A thread that waited
// for the object may free the record's memory as soon as its wait returns, so the record must be
// written before that: woken threads sleep on until then, and others wait for the mutex in
// PublishSignalState.
class SignalStateChange {
 public:
  explicit SignalStateChange(XObject& object) : object_(object) {
    if (object.guest_record<void>()) lock_ = object.LockRecord();
  }
  ~SignalStateChange() {
    if (lock_) {
      object_.WriteSignalState();
    } else {
      // The object may have got a record of its own meanwhile.
      object_.PublishSignalState();
    }
  }
  SignalStateChange(const SignalStateChange&) = delete;
  SignalStateChange& operator=(const SignalStateChange&) = delete;

 private:
  XObject& object_;
  // A project's hooks call the runtime as guest code, which could be suspended with the mutex.
  const thread::HostCodeScope host_code_;
  const thread::WakeUpDelay delay_;
  std::unique_lock<std::mutex> lock_;
};

}  // namespace qel::system

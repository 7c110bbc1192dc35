/*
 * A kernel event object that owns a host thread::Event, with construction and Initialize as
 * separate steps.
 */
#pragma once

#include <qel/system/xobject.h>

#include <memory>

namespace qel::thread {
class Event;
}

namespace qel::system {

class XEvent : public XObject {
 public:
  static constexpr Type kObjectType = Type::kEvent;

  explicit XEvent(KernelState* kernel_state, FirstHandle first_handle = FirstHandle::kNow);
  // Defined out of line, since deleting event_ needs the complete thread::Event, which is only
  // forward-declared here.
  ~XEvent() override;

  void Initialize(bool manual_reset, bool initial_state);

  // All return the previous state: 1 signalled, 0 not.
  i32 Set(u32 priority_increment, bool wait);
  i32 Pulse(u32 priority_increment, bool wait);
  i32 Reset();
  void Query(u32* type_out, u32* state_out);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XEvent> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  // A wait can itself consume the signal of an auto-reset event, so the state is published again
  // here.
  void WaitCallback() override { PublishSignalState(); }
  thread::WaitHandle* GetWaitHandle() override;

 private:
  std::unique_ptr<thread::Event> event_;
};

}  // namespace qel::system

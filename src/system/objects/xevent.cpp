/*
 * Backs a guest event with a host event, which exists only once Initialize has run. Set, Pulse and
 * Reset each make their change within a SignalStateChange.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/guest_records.h>
#include <qel/system/xevent.h>
#include <qel/thread/wait.h>

#include "system/objects/signal_state_change.h"

namespace qel::system {

XEvent::XEvent(KernelState* kernel_state, FirstHandle first_handle)
    : XObject(kernel_state, kObjectType, first_handle) {}

XEvent::~XEvent() = default;

// A notification event stays signaled until it is reset, while a synchronization event releases
// one waiter and resets itself.
void XEvent::Initialize(bool manual_reset, bool initial_state) {
  dispatcher_type_ = manual_reset ? kNotificationEvent : kSynchronizationEvent;
  event_ = manual_reset ? thread::Event::CreateManualResetEvent(initial_state)
                        : thread::Event::CreateAutoResetEvent(initial_state);
}

i32 XEvent::Set(u32 priority_increment, bool wait) {
  // Destroyed after the return value is computed, so it publishes the state that the call left.
  const SignalStateChange change(*this);
  return event_->Set();
}

i32 XEvent::Pulse(u32 priority_increment, bool wait) {
  const SignalStateChange change(*this);
  return event_->Pulse();
}

i32 XEvent::Reset() {
  const SignalStateChange change(*this);
  return event_->Reset();
}

void XEvent::Query(u32* type_out, u32* state_out) {
  *type_out = dispatcher_type_;
  *state_out = u32(event_->signal_state());
}

bool XEvent::Save(stream::ByteStream* stream) {
  if (!SaveObject(stream)) return false;
  stream->Write(dispatcher_type_);
  stream->Write(event_->signal_state());
  return true;
}

object_ref<XEvent> XEvent::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto event = make_object<XEvent>(kernel_state);
  if (!event->RestoreObject(stream)) return nullptr;
  // Save wrote the type before the state. Reading it in a statement of its own keeps that order,
  // which two arguments of one call would not guarantee.
  const bool manual_reset = stream->Read<u8>() == kNotificationEvent;
  event->Initialize(manual_reset, stream->Read<i32>() > 0);
  return event;
}

thread::WaitHandle* XEvent::GetWaitHandle() { return event_.get(); }

}  // namespace qel::system

/*
 * Puts a guest semaphore on top of a host one, which keeps the current count. The maximum is
 * stored beside it so that Save can write it. Initialize must have succeeded before a release, a
 * query of the count or a save.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/guest_records.h>
#include <qel/system/xsemaphore.h>
#include <qel/thread/wait.h>

#include "system/objects/signal_state_change.h"

namespace qel::system {

XSemaphore::XSemaphore(KernelState* kernel_state, FirstHandle first_handle)
    : XObject(kernel_state, kObjectType, first_handle) {
  dispatcher_type_ = kSemaphore;
}

XSemaphore::~XSemaphore() = default;

bool XSemaphore::Initialize(i32 initial_count, i32 maximum_count) {
  maximum_count_ = maximum_count;
  semaphore_ = thread::Semaphore::Create(initial_count, maximum_count);
  // Null means that the host refused the semaphore, which makes Restore fail as well.
  return semaphore_ != nullptr;
}

bool XSemaphore::ReleaseSemaphore(i32 release_count, i32* previous_count) {
  const SignalStateChange change(*this);
  return semaphore_->Release(release_count, previous_count);
}

i32 XSemaphore::count() const { return semaphore_->signal_state(); }

bool XSemaphore::Save(stream::ByteStream* stream) {
  if (!SaveObject(stream)) return false;
  // Writes the count of this moment, which becomes the initial count when the object is restored.
  stream->Write(count());
  stream->Write(maximum_count_);
  return true;
}

object_ref<XSemaphore> XSemaphore::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto semaphore = make_object<XSemaphore>(kernel_state);
  if (!semaphore->RestoreObject(stream)) return nullptr;
  // Read in a statement of its own, because C++ does not fix the order in which arguments are
  // evaluated, and the count precedes the maximum in the stream.
  const i32 count = stream->Read<i32>();
  return semaphore->Initialize(count, stream->Read<i32>()) ? semaphore : nullptr;
}

thread::WaitHandle* XSemaphore::GetWaitHandle() { return semaphore_.get(); }

}  // namespace qel::system

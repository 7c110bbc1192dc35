/*
 * Backs a guest mutant with a host one, which carries both the ownership and the signal state. The
 * constructor only notes the dispatcher type, so Initialize must run before a release or a save,
 * both of which go straight to the host object.
 */
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/guest_records.h>
#include <qel/system/xmutant.h>
#include <qel/thread/wait.h>

#include "system/objects/signal_state_change.h"

namespace qel::system {

XMutant::XMutant(KernelState* kernel_state, FirstHandle first_handle)
    : XObject(kernel_state, kObjectType, first_handle) {
  dispatcher_type_ = kMutant;
}

XMutant::~XMutant() = default;

void XMutant::Initialize(bool initial_owner) { mutant_ = thread::Mutant::Create(initial_owner); }

X_STATUS XMutant::ReleaseMutant(u32 priority_increment, bool abandon, bool wait) {
  const SignalStateChange change(*this);
  return mutant_->Release() ? status::kSuccess : status::kMutantNotOwned;
}

bool XMutant::Save(stream::ByteStream* stream) {
  // A held mutant has a signal state of zero or less and is refused, so Restore can create it
  // without an owner.
  return mutant_->signal_state() > 0 && SaveObject(stream);
}

object_ref<XMutant> XMutant::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto mutant = make_object<XMutant>(kernel_state);
  if (!mutant->RestoreObject(stream)) return nullptr;
  mutant->Initialize(false);
  return mutant;
}

thread::WaitHandle* XMutant::GetWaitHandle() { return mutant_.get(); }

}  // namespace qel::system

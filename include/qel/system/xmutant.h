#pragma once

#include <qel/system/xobject.h>

#include <memory>

namespace qel::thread {
class Mutant;
}

namespace qel::system {

// A recursive lock that a thread owns after waiting for it. If the owner ends without releasing it,
// the mutant's record is updated only after the next wait.
class XMutant : public XObject {
 public:
  static constexpr Type kObjectType = Type::kMutant;

  explicit XMutant(KernelState* kernel_state, FirstHandle first_handle = FirstHandle::kNow);
  ~XMutant() override;

  // The calling thread is the initial owner, if any.
  void Initialize(bool initial_owner);

  // 0xC0000046 when the calling thread does not own it.
  X_STATUS ReleaseMutant(u32 priority_increment, bool abandon, bool wait);

  // Only while nobody owns it.
  bool Save(stream::ByteStream* stream) override;
  static object_ref<XMutant> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  void WaitCallback() override { PublishSignalState(); }
  thread::WaitHandle* GetWaitHandle() override;

 private:
  std::unique_ptr<thread::Mutant> mutant_;
};

}  // namespace qel::system

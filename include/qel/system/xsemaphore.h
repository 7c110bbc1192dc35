#pragma once

#include <qel/system/xobject.h>

#include <memory>

namespace qel::thread {
class Semaphore;
}

namespace qel::system {

class XSemaphore : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSemaphore;

  explicit XSemaphore(KernelState* kernel_state, FirstHandle first_handle = FirstHandle::kNow);
  ~XSemaphore() override;

  // False when the counts make no sense; the semaphore is of no use then.
  bool Initialize(i32 initial_count, i32 maximum_count);
  i32 maximum_count() const { return maximum_count_; }

  // False, and nothing changed, when the count would pass its maximum.
  bool ReleaseSemaphore(i32 release_count, i32* previous_count);
  i32 count() const;

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XSemaphore> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  void WaitCallback() override { PublishSignalState(); }
  thread::WaitHandle* GetWaitHandle() override;

 private:
  i32 maximum_count_ = 0;
  std::unique_ptr<thread::Semaphore> semaphore_;
};

}  // namespace qel::system

/*
 * Gives events, semaphores and mutants their public handles, and starts the waits for them. A
 * handle method takes the dispatcher lock and then works on its object; where a change may let a
 * waiting thread go on, the object passes that lock to ServeWaiters. The wait calls turn handles
 * into WaitBlocks and give these, the calling thread and the held lock to WaitForObjects. Bad
 * arguments are refused before the lock is taken.
 */
#include "core/thread/wait_objects.h"

#include <qel/logging.h>
#include <qel/thread/wait.h>

#include <algorithm>

#include "core/thread/dispatcher.h"

namespace qel::thread {
namespace {

class SemaphoreObject final : public Object {
 public:
  SemaphoreObject(int initial_count, int maximum_count)
      : count_(initial_count), maximum_count_(maximum_count) {}

  bool Add(DispatcherLock& lock, int release_count, int* previous_count) {
    // Comparing with the room left avoids the overflow that adding first could cause. At 3 of at
    // most 5, a release of 3 fails because 3 > 2, and neither the count nor previous_count is
    // written.
    if (release_count <= 0 || release_count > maximum_count_ - count_) return false;
    if (previous_count) *previous_count = count_;
    count_ += release_count;
    ServeWaiters(lock);
    return true;
  }

  bool IsSignalled(const ThreadObject& thread) const override { return count_ > 0; }
  i32 SignalState() const override { return count_; }
  // Requires a count above 0, which IsSignalled tells; nothing is checked here. The result is
  // false because a semaphore has no abandoned state to report, unlike a mutant.
  bool Take(ThreadObject& thread) override {
    --count_;
    return false;
  }
  bool Signal(DispatcherLock& lock, ThreadObject& thread) override { return Add(lock, 1, nullptr); }

 private:
  int count_;
  const int maximum_count_;
};

class EventHandle final : public Handle<Event, EventObject> {
 public:
  using Handle::Handle;

  bool Set() override {
    DispatcherLock lock;
    return object_.Set(lock);
  }
  bool Reset() override {
    DispatcherLock lock;
    return object_.Reset();
  }
  bool Pulse() override {
    DispatcherLock lock;
    // Set must come first, since it serves the waiters while the event is signalled. The lock is
    // held until after the Reset, so a thread that takes it later finds the event clear.
    const bool before = object_.Set(lock);
    object_.Reset();
    return before;
  }
};

class SemaphoreHandle final : public Handle<Semaphore, SemaphoreObject> {
 public:
  using Handle::Handle;

  bool Release(int release_count, int* previous_count) override {
    DispatcherLock lock;
    return object_.Add(lock, release_count, previous_count);
  }
};

class MutantHandle final : public Handle<Mutant, MutantObject> {
 public:
  using Handle::Handle;

  bool Release() override {
    ThreadObject& thread = CurrentThread();
    DispatcherLock lock;
    return object_.Signal(lock, thread);
  }
};

WaitBlock BlockFor(WaitHandle* handle) {
  return {.object = static_cast<Object*>(handle->native_handle())};
}

// Compares objects, not handles, so two handles with the same native handle count as duplicates.
// The caller allows at most 64 blocks, which makes at most 2016 comparisons.
bool HasDuplicates(std::span<const WaitBlock> blocks) {
  for (std::size_t i = 1; i < blocks.size(); ++i) {
    for (std::size_t j = 0; j < i; ++j) {
      if (blocks[i].object == blocks[j].object) return true;
    }
  }
  return false;
}

}  // namespace

// Only the first take records the owner and enters the mutant in its list; nested ones just raise
// the count, so two takes need two calls of Signal. The abandoned flag is cleared as it is
// returned, so one taker alone learns of it.
bool MutantObject::Take(ThreadObject& thread) {
  if (count_++ == 0) {
    owner_ = &thread;
    thread.mutants.push_back(this);
  }
  return std::exchange(abandoned_, false);
}

bool MutantObject::Signal(DispatcherLock& lock, ThreadObject& thread) {
  // This also refuses a free mutant, whose null owner equals no thread.
  if (owner_ != &thread) return false;
  if (--count_ == 0) {
    std::erase(thread.mutants, this);
    owner_ = nullptr;
    // Comes last, so that waiters are served when the mutant has no owner.
    ServeWaiters(lock);
  }
  return true;
}

// Drops all nested takes at once, and sets the flag before serving the waiters so that the next
// Take reports it. The ending thread's list keeps its entry, which is left to the caller.
void MutantObject::Abandon(DispatcherLock& lock) {
  count_ = 0;
  owner_ = nullptr;
  abandoned_ = true;
  ServeWaiters(lock);
}

MutantObject::~MutantObject() {
  // The owner's list holds plain pointers, and this one would dangle.
  if (owner_) std::erase(owner_->mutants, this);
}

std::unique_ptr<Event> Event::CreateManualResetEvent(bool initial_state) {
  return std::make_unique<EventHandle>(new EventObject(true, initial_state));
}

std::unique_ptr<Event> Event::CreateAutoResetEvent(bool initial_state) {
  return std::make_unique<EventHandle>(new EventObject(false, initial_state));
}

std::unique_ptr<Semaphore> Semaphore::Create(int initial_count, int maximum_count) {
  // These limits also keep maximum_count_ - count_ from going negative in Add.
  if (initial_count < 0 || maximum_count < 1 || initial_count > maximum_count) {
    QEL_LOG_ERROR(log::core, "A semaphore cannot start at {} of at most {}", initial_count,
                  maximum_count);
    return nullptr;
  }
  return std::make_unique<SemaphoreHandle>(new SemaphoreObject(initial_count, maximum_count));
}

std::unique_ptr<Mutant> Mutant::Create(bool initial_owner) {
  auto* mutant = new MutantObject;
  if (initial_owner) {
    ThreadObject& thread = CurrentThread();
    DispatcherLock lock;
    // Needs no wait, because nobody else knows the new mutant yet. The lock is for Take, which
    // changes the thread's list.
    mutant->Take(thread);
  }
  return std::make_unique<MutantHandle>(mutant);
}

WaitResult Wait(WaitHandle* handle, bool is_alertable, std::chrono::milliseconds timeout) {
  return WaitMultiple(&handle, 1, false, is_alertable, timeout).first;
}

WaitResult SignalAndWait(WaitHandle* to_signal, WaitHandle* to_wait, bool is_alertable,
                         std::chrono::milliseconds timeout) {
  auto* signalled = static_cast<Object*>(to_signal->native_handle());
  WaitBlock block = BlockFor(to_wait);
  ThreadObject& thread = CurrentThread();
  DispatcherLock lock;
  // The lock is held from the signal to the start of the wait, so no other thread can get in
  // between. A signal that fails, such as one for a mutant the thread does not own, means no wait
  // at all.
  if (!signalled->Signal(lock, thread)) return WaitResult::kFailed;
  return WaitForObjects(lock, thread, {&block, 1}, false, is_alertable,
                        static_cast<u32>(timeout.count()))
      .result;
}

std::pair<WaitResult, std::size_t> WaitMultiple(WaitHandle* const* handles, std::size_t count,
                                                bool wait_all, bool is_alertable,
                                                std::chrono::milliseconds timeout) {
  constexpr std::size_t kMaximumCount = 64;
  if (count == 0 || count > kMaximumCount) return {WaitResult::kFailed, 0};
  std::array<WaitBlock, kMaximumCount> storage;
  const std::span blocks(storage.data(), count);
  std::transform(handles, handles + count, blocks.begin(), BlockFor);
  // Only a wait for all refuses duplicates; a wait for any may name an object twice.
  if (wait_all && HasDuplicates(blocks)) return {WaitResult::kFailed, 0};
  ThreadObject& thread = CurrentThread();
  DispatcherLock lock;
  // The cast keeps the low 32 bits of the timeout, so -1 arrives as 0xFFFFFFFF.
  const auto [result, index] = WaitForObjects(lock, thread, blocks, wait_all, is_alertable,
                                              static_cast<u32>(timeout.count()));
  return {result, index};
}

}  // namespace qel::thread

#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/xevent.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xthread.h>
#include <qel/thread/atomic.h>
#include <qel/thread/host_code.h>
#include <qel/thread/wait.h>

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "kernel/xboxkrnl/guest_types.h"

// Locks that live in guest memory and wait in the kernel only when they must: critical sections and
// read-write locks. And the lists that need no lock.

namespace qel::kernel::xboxkrnl {
namespace {

using system::SpinLockGuard;
using system::X_DISPATCH_HEADER;
using system::X_RTL_CRITICAL_SECTION;
using system::XObject;

volatile i32* Word(be_u32& value) { return reinterpret_cast<volatile i32*>(&value); }

u32 Read(be_u32& value) { return byte_swap(static_cast<u32>(*Word(value))); }

bool CompareExchange(be_u32& value, u32 expected, u32 desired) {
  return thread::atomic_cas(static_cast<i32>(byte_swap(expected)),
                            static_cast<i32>(byte_swap(desired)), Word(value));
}

// Atomically replaces the value by `change(value)`.
template <typename Change>
void ChangeAtomically(be_u32& value, Change change) {
  u32 before;
  do {
    before = Read(value);
  } while (!CompareExchange(value, before, change(before)));
}

// The thread's record, which identifies a lock's owner.
u32 CurrentThread() { return system::XThread::GetCurrentThread()->guest_object(); }

void WaitWithoutEnd(void* record) {
  auto object = XObject::GetNativeObject(system::kernel_state(), record);
  if (!object) return;
  system::XThread* const thread = system::XThread::GetCurrentThread();
  thread->set_awaiting_lock(true);
  XObject::WaitFor(std::move(object));
  thread->set_awaiting_lock(false);
}

// The host's event or semaphore. Unlike the kernel object's functions, its own do not write to the
// record afterwards: another thread may take the lock without waiting, and free its memory at once.
template <typename T>
T& HostObject(XObject& object) {
  return static_cast<T&>(*object.GetWaitHandle());
}

// Critical sections.
//
// `lock_count` decides who owns a section. While a thread does, it is the number of that thread's
// entries and of waiting threads, less one. While the section is free, all its bits are inverted.
// So 0 and -1 are an owned and a free section for which nobody waits.
//
// A thread that leaves frees the section and wakes the first one that waits. Since that takes some
// 15 us, other threads may be faster. But only waiting threads may enter
// - once one of them was woken and found the section taken, until that very one has entered;
// - after an owner that held the section for longer than it takes to wake a thread. Without this,
//   five threads that each hold a section for 1 ms, without pauses, wait up to 16 ms instead of 10.
constexpr u32 kFree = 0xFFFFFFFF;
constexpr u32 kWaiting = 1;              // what a waiting thread adds to the count
constexpr u32 kOverdue = 0x10000;        // what it adds, too, once it was woken in vain
constexpr u32 kHandedOver = 0x40000000;  // in a free section, after a long hold

constexpr u64 kLongHold = 50'000;  // processor ticks, some 20 us
// When the calling thread last entered a section for which others competed.
[[gnu::tls_model("initial-exec")]] constinit thread_local u64 contended_entry_time = 0;

// Sections store their spin count in units of this size, in one byte.
constexpr u32 kSpinUnit = 256;
constexpr u32 kLeastSpins = 300;

bool IsFree(u32 count) { return static_cast<i32>(count) < 0; }

// `claim` is what the thread has added to the count so far.
bool MayTake(u32 count, u32 claim) { return IsFree(count) && (claim != 0 || ~count < kOverdue); }

void SetOwner(X_RTL_CRITICAL_SECTION& section, u32 thread) {
  section.owning_thread = thread;
  section.recursion_count = 1;
}

bool TryTake(X_RTL_CRITICAL_SECTION& section, u32 thread, u32 claim) {
  u32 count;
  do {
    count = Read(section.lock_count);
    if (!MayTake(count, claim)) return false;
  } while (!CompareExchange(section.lock_count, count, (~count & ~kHandedOver) - claim));
  contended_entry_time = __builtin_ia32_rdtsc();
  SetOwner(section, thread);
  return true;
}

// Takes a section that is free, or that the calling thread owns already.
bool TryEnter(X_RTL_CRITICAL_SECTION& section, u32 thread) {
  if (section.owning_thread == thread) {
    ChangeAtomically(section.lock_count, [](u32 count) { return count + 1; });
    ++section.recursion_count;
    return true;
  }
  if (!CompareExchange(section.lock_count, kFree, 0)) return TryTake(section, thread, 0);
  SetOwner(section, thread);
  return true;
}

// Most owners leave before the calling thread could fall asleep and wake.
bool TakeSoon(X_RTL_CRITICAL_SECTION& section, u32 thread, u32 claim) {
  // A thread that is suspended meanwhile must not take the section any more. An interrupt holds the
  // global critical region, so it cannot stop here.
  std::optional<thread::GuestCodeScope> stoppable;
  if (thread::HostCodeDepth() == 1) stoppable.emplace();
  for (u32 tries = std::max(section.event.absolute * kSpinUnit, kLeastSpins); tries > 0; --tries) {
    if (TryTake(section, thread, claim)) return true;
    __builtin_ia32_pause();
  }
  return false;
}

// Has whoever leaves next wake a waiting thread. False, and nothing changed, if the calling thread
// may take the section instead.
bool RaiseClaim(X_RTL_CRITICAL_SECTION& section, u32& claim) {
  const u32 amount = claim == 0 ? kWaiting : claim == kWaiting ? kOverdue : 0;
  u32 count;
  do {
    count = Read(section.lock_count);
    if (MayTake(count, claim)) return false;
  } while (
      !CompareExchange(section.lock_count, count, IsFree(count) ? count - amount : count + amount));
  claim += amount;
  return true;
}

// A reader-writer lock. Waiting writers take precedence over new readers.
struct X_ERWLOCK {
  be_u32 holders_and_waiting;  // less one
  be_u32 waiting_writers;
  be_u32 waiting_readers;
  be_u32 readers;
  X_DISPATCH_HEADER writer_event;
  system::X_KSEMAPHORE reader_semaphore;
  system::X_KSPINLOCK guard;  // of all that
};
static_assert(sizeof(X_ERWLOCK) == 56);

// The header of a lock-free list. Every change replaces it by a compare-and-swap.
struct alignas(8) X_SLIST_HEADER {
  be_u32 first;
  be_u16 depth;
  be_u16 sequence;  // incremented by every push, against the ABA problem
};

// Atomically replaces the list by `change(list)` and returns the previous one.
template <typename Change>
X_SLIST_HEADER ChangeList(X_SLIST_HEADER* list, Change change) {
  auto* const word = reinterpret_cast<volatile i64*>(list);
  while (true) {
    const i64 before = *word;
    const auto old_list = std::bit_cast<X_SLIST_HEADER>(before);
    const X_SLIST_HEADER new_list = change(old_list);
    if (thread::atomic_cas(before, std::bit_cast<i64>(new_list), word)) return old_list;
  }
}

}  // namespace

X_STATUS RtlInitializeCriticalSectionAndSpinCount_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section,
                                                        u32 spin_count) {
  *section = {.event = MakeDispatchHeader(section, system::kSynchronizationEvent,
                                          sizeof(X_DISPATCH_HEADER), 0),
              .lock_count = kFree};
  section->event.absolute =
      static_cast<u8>(std::min((u64{spin_count} + kSpinUnit - 1) / kSpinUnit, u64{0xFF}));
  return status::kSuccess;
}
QEL_EXPORT(RtlInitializeCriticalSectionAndSpinCount)

X_STATUS RtlInitializeCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  return RtlInitializeCriticalSectionAndSpinCount_entry(section, 0);
}
QEL_EXPORT(RtlInitializeCriticalSection)

void RtlEnterCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  const u32 thread = CurrentThread();
  if (TryEnter(*section, thread)) return;
  u32 claim = 0;
  while (!TakeSoon(*section, thread, claim)) {
    if (RaiseClaim(*section, claim)) WaitWithoutEnd(section.host_address());
  }
  if (claim == 0) return;
  // Others may have left while this thread woke. What they signalled would wake the next in vain.
  const auto event = ObjectOf<system::XEvent>(section.host_address());
  if (event) HostObject<thread::Event>(*event).Reset();
  section->event.signal_state = 0;
}
QEL_EXPORT(RtlEnterCriticalSection)

u32 RtlTryEnterCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  return TryEnter(*section, CurrentThread());
}
QEL_EXPORT(RtlTryEnterCriticalSection)

void RtlLeaveCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  if (--section->recursion_count != 0) {
    ChangeAtomically(section->lock_count, [](u32 count) { return count - 1; });
    return;
  }
  section->owning_thread = 0;
  if (CompareExchange(section->lock_count, 0, kFree)) return;
  const bool was_long = __builtin_ia32_rdtsc() - contended_entry_time > kLongHold;
  const auto event = ObjectOf<system::XEvent>(section.host_address());
  ChangeAtomically(section->lock_count,
                   [&](u32 count) { return ~(count | (was_long ? kHandedOver : 0)); });
  // From here on, another thread may enter, leave and free the section's memory.
  if (event) HostObject<thread::Event>(*event).Set();
}
QEL_EXPORT(RtlLeaveCriticalSection)

void ExInitializeReadWriteLock_entry(MappedPtr<X_ERWLOCK> lock) {
  constexpr u32 kUnlimited = 0x7FFFFFFF;
  const u32 event = lock + u32{offsetof(X_ERWLOCK, writer_event)};
  const u32 semaphore = lock + u32{offsetof(X_ERWLOCK, reader_semaphore)};
  *lock = {.holders_and_waiting = kFree,
           .writer_event = MakeDispatchHeader(event, system::kSynchronizationEvent,
                                              sizeof(X_DISPATCH_HEADER), 0),
           .reader_semaphore = {
               MakeDispatchHeader(semaphore, system::kSemaphore, sizeof(system::X_KSEMAPHORE), 0),
               kUnlimited}};
}
QEL_EXPORT(ExInitializeReadWriteLock)

void ExAcquireReadWriteLockExclusive_entry(MappedPtr<X_ERWLOCK> lock) {
  {
    const SpinLockGuard guard(&lock->guard);
    if (++lock->holders_and_waiting == 0) return;
    ++lock->waiting_writers;
  }
  WaitWithoutEnd(&lock->writer_event);
}
QEL_EXPORT(ExAcquireReadWriteLockExclusive)

void ExAcquireReadWriteLockShared_entry(MappedPtr<X_ERWLOCK> lock) {
  {
    const SpinLockGuard guard(&lock->guard);
    const bool free = ++lock->holders_and_waiting == 0;
    if (free || (lock->readers != 0 && lock->waiting_writers == 0)) {
      ++lock->readers;
      return;
    }
    ++lock->waiting_readers;
  }
  WaitWithoutEnd(&lock->reader_semaphore);
}
QEL_EXPORT(ExAcquireReadWriteLockShared)

void ExReleaseReadWriteLock_entry(MappedPtr<X_ERWLOCK> lock) {
  u32 admitted_readers = 0;
  {
    const SpinLockGuard guard(&lock->guard);
    const bool was_shared = lock->readers != 0;
    if (was_shared) --lock->readers;
    if (--lock->holders_and_waiting == kFree || lock->readers != 0) return;
    if (was_shared || lock->waiting_readers == 0) {
      --lock->waiting_writers;
    } else {
      admitted_readers = lock->waiting_readers;
      lock->readers = admitted_readers;
      lock->waiting_readers = 0;
    }
  }
  if (admitted_readers == 0) {
    HostObject<thread::Event>(*ObjectOf<system::XEvent>(&lock->writer_event)).Set();
  } else {
    HostObject<thread::Semaphore>(*ObjectOf<system::XSemaphore>(&lock->reader_semaphore))
        .Release(static_cast<i32>(admitted_readers), nullptr);
  }
}
QEL_EXPORT(ExReleaseReadWriteLock)

u32 InterlockedPushEntrySList_entry(MappedPtr<X_SLIST_HEADER> list, MappedPtr<be_u32> entry) {
  return ChangeList(list.host_address(),
                    [&](const X_SLIST_HEADER& before) -> X_SLIST_HEADER {
                      *entry = before.first;
                      return {entry.guest_address(), static_cast<u16>(before.depth + 1),
                              static_cast<u16>(before.sequence + 1)};
                    })
      .first;
}
QEL_EXPORT(InterlockedPushEntrySList)

u32 InterlockedPopEntrySList_entry(MappedPtr<X_SLIST_HEADER> list) {
  return ChangeList(list.host_address(),
                    [](const X_SLIST_HEADER& before) -> X_SLIST_HEADER {
                      if (before.first == 0) return before;
                      return {*FromGuest<const be_u32>(before.first),
                              static_cast<u16>(before.depth - 1), before.sequence};
                    })
      .first;
}
QEL_EXPORT(InterlockedPopEntrySList)

u32 InterlockedFlushSList_entry(MappedPtr<X_SLIST_HEADER> list) {
  return ChangeList(
             list.host_address(),
             [](const X_SLIST_HEADER& before) -> X_SLIST_HEADER { return {0, 0, before.sequence}; })
      .first;
}
QEL_EXPORT(InterlockedFlushSList)

}  // namespace qel::kernel::xboxkrnl

#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/xevent.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xthread.h>
#include <qel/thread/atomic.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "kernel/xboxkrnl/guest_types.h"

// Locks that live in guest memory and wait in the kernel only when they must: critical sections and
// read-write locks. And the lists that need no lock.

namespace qel::kernel::xboxkrnl {
namespace {

using system::X_DISPATCH_HEADER;
using system::X_RTL_CRITICAL_SECTION;
using system::XObject;

constexpr u32 kFree = 0xFFFFFFFF;
// Critical sections store their spin count in units of this size, in one byte.
constexpr u32 kSpinUnit = 256;

volatile i32* Word(be_u32& value) { return reinterpret_cast<volatile i32*>(&value); }

bool CompareExchange(be_u32& value, u32 expected, u32 desired) {
  return thread::atomic_cas(static_cast<i32>(byte_swap(expected)),
                            static_cast<i32>(byte_swap(desired)), Word(value));
}

// Gives the new value.
u32 AddAtomically(be_u32& value, i32 amount) {
  while (true) {
    const u32 before = byte_swap(static_cast<u32>(*Word(value)));
    if (CompareExchange(value, before, before + amount)) return before + amount;
  }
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

// Takes a section that nobody has, or that the calling thread has already.
bool TryEnter(X_RTL_CRITICAL_SECTION& section, u32 thread) {
  if (section.owning_thread == thread) {
    AddAtomically(section.lock_count, 1);
    ++section.recursion_count;
    return true;
  }
  if (!CompareExchange(section.lock_count, kFree, 0)) return false;
  section.owning_thread = thread;
  section.recursion_count = 1;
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
  for (u32 tries = section->event.absolute * kSpinUnit; tries > 0; --tries) {
    __builtin_ia32_pause();
    if (TryEnter(*section, thread)) return;
  }
  // Whoever raises the count from anything but free waits to be let in.
  if (AddAtomically(section->lock_count, 1) != 0) WaitWithoutEnd(section.host_address());
  section->owning_thread = thread;
  section->recursion_count = 1;
}
QEL_EXPORT(RtlEnterCriticalSection)

u32 RtlTryEnterCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  return TryEnter(*section, CurrentThread());
}
QEL_EXPORT(RtlTryEnterCriticalSection)

void RtlLeaveCriticalSection_entry(MappedPtr<X_RTL_CRITICAL_SECTION> section) {
  if (--section->recursion_count != 0) {
    AddAtomically(section->lock_count, -1);
    return;
  }
  section->owning_thread = 0;
  if (AddAtomically(section->lock_count, -1) == kFree) return;
  const auto event = ObjectOf<system::XEvent>(section.host_address());
  if (event) event->Set(0, false);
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
    ObjectOf<system::XEvent>(&lock->writer_event)->Set(0, false);
  } else {
    ObjectOf<system::XSemaphore>(&lock->reader_semaphore)
        ->ReleaseSemaphore(static_cast<i32>(admitted_readers), nullptr);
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

/*
 * Carries out the title's calls on waitable objects by passing them to the host-side kernel
 * objects that do the work. An Nt call finds its object through the handle table and answers with
 * a status, and the objects that may have a name are made by CreateObject. A Ke initializer fills
 * in the guest's record, and later calls get from that record to the object through ObjectOf, so
 * the record has to be initialized first. Ke calls return a previous state or count and cannot
 * report a missing object. The Ke timer calls also keep due time, period and the inserted flag in
 * the record, next to what XTimer holds.
 */
#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/xevent.h>
#include <qel/system/xiocompletion.h>
#include <qel/system/xmutant.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xtimer.h>
#include <qel/thread/wait.h>

#include "kernel/xboxkrnl/calls.h"
#include "kernel/xboxkrnl/guest_types.h"

// Events, semaphores, mutants, timers and completion ports. Nt functions refer to them by handle,
// Ke functions by a record in guest memory.

namespace qel::kernel::xboxkrnl {
namespace {

using system::object_ref;
using system::X_DISPATCH_HEADER;
using system::XEvent;
using system::XIOCompletion;
using system::XMutant;
using system::XSemaphore;
using system::XTimer;

// Creates an object and returns its handle, or opens an existing object of that name. `initialize`
// returns whether the arguments are valid.
template <typename T, typename Initialize>
X_STATUS CreateObject(MappedPtr<be_u32> handle_out,
                      const MappedPtr<X_OBJECT_ATTRIBUTES>& attributes, Initialize initialize) {
  constexpr u32 kOpenExisting = 0x80;
  system::KernelState* const kernel = system::kernel_state();
  system::util::ObjectTable& table = *kernel->object_table();
  const std::string_view name = ObjectName(attributes.host_address());
  // Each pass starts with the name lookup. A thread that loses the race for a name therefore comes
  // round again, finds the winner's object and gets the same answer as if it had come second from
  // the start.
  while (true) {
    u32 existing;
    if (!name.empty() && table.GetObjectByName(name, &existing) == status::kSuccess) {
      // The attributes are read only here, once a name has been found. Without bit 0x80 a name
      // that is taken counts as an error even when the type would fit.
      const bool may_open = attributes->attributes & kOpenExisting;
      // The lookup by T is the type check. When it passes, the handle from GetObjectByName goes to
      // the caller and must not be released here.
      if (may_open && table.LookupObject<T>(existing)) {
        *handle_out = existing;
        return status::kObjectNameExists;
      }
      // The name lookup has given us a hold on the handle that the caller will not receive, so it
      // is given back on both error paths.
      table.ReleaseHandle(existing);
      // All types share one set of names. An event that asks for the name of a semaphore gets
      // kObjectTypeMismatch with bit 0x80 set and kObjectNameCollision without it.
      return may_open ? status::kObjectTypeMismatch : status::kObjectNameCollision;
    }

    // The object gets its handle only from AddHandle below. If `initialize` refuses the arguments,
    // there is no handle to take back, and dropping the reference is enough.
    const auto object = system::make_object<T>(kernel, T::FirstHandle::kLater);
    if (!initialize(*object)) return status::kInvalidParameter;
    u32 handle;
    table.AddHandle(object.get(), &handle);
    // The name is registered last, after `initialize`, so that no other thread can find a
    // half-made object by name. An object without a name skips this step and cannot lose the race.
    if (name.empty() || table.AddNameMapping(name, handle) == status::kSuccess) {
      *handle_out = handle;
      return status::kSuccess;
    }
    // Another thread has registered an object under this name meanwhile.
    object->ReleaseHandle();
  }
}

}  // namespace

// Events.

X_STATUS NtCreateEvent_entry(MappedPtr<be_u32> handle_out,
                             MappedPtr<X_OBJECT_ATTRIBUTES> attributes, u32 type,
                             u32 initial_state) {
  return CreateObject<XEvent>(handle_out, attributes, [=](XEvent& event) {
    // Any type other than kNotificationEvent is taken as the other kind, and no value is refused.
    event.Initialize(type == system::kNotificationEvent, initial_state != 0);
    return true;
  });
}
QEL_EXPORT(NtCreateEvent)

X_STATUS plNtSetEvent(u32 handle, be_u32* previous_state) {
  const auto event = LookupObject<XEvent>(handle);
  if (!event) return status::kInvalidHandle;
  // Set gives the state from before the call. Unlike KeSetEvent, this call has no priority
  // increment or wait flag to pass on, hence 0 and false.
  StoreResult(previous_state, static_cast<u32>(event->Set(0, false)));
  return status::kSuccess;
}

X_STATUS NtSetEvent_entry(u32 handle, MappedPtr<be_u32> previous_state) {
  return plNtSetEvent(handle, previous_state.host_address());
}
QEL_EXPORT(NtSetEvent)

X_STATUS NtPulseEvent_entry(u32 handle, MappedPtr<be_u32> previous_state) {
  const auto event = LookupObject<XEvent>(handle);
  if (!event) return status::kInvalidHandle;
  StoreResult(previous_state, static_cast<u32>(event->Pulse(0, false)));
  return status::kSuccess;
}
QEL_EXPORT(NtPulseEvent)

X_STATUS plNtClearEvent(u32 handle) {
  const auto event = LookupObject<XEvent>(handle);
  if (!event) return status::kInvalidHandle;
  event->Reset();
  return status::kSuccess;
}

X_STATUS NtClearEvent_entry(u32 handle) { return plNtClearEvent(handle); }
QEL_EXPORT(NtClearEvent)

struct X_EVENT_INFORMATION {
  // Both fields are big-endian words in the order that the guest reads. NtQueryEvent fills them by
  // position, so their order must not change.
  be_u32 type;
  be_u32 state;
};

X_STATUS NtQueryEvent_entry(u32 handle, MappedPtr<X_EVENT_INFORMATION> out) {
  const auto event = LookupObject<XEvent>(handle);
  if (!event) return status::kInvalidHandle;
  u32 type;
  u32 state;
  event->Query(&type, &state);
  *out = {type, state};
  return status::kSuccess;
}
QEL_EXPORT(NtQueryEvent)

void KeInitializeEvent_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 type, u32 initial_state) {
  *record = MakeDispatchHeader(record, type, sizeof(X_DISPATCH_HEADER), initial_state != 0);
}
QEL_EXPORT(KeInitializeEvent)

u32 KeSetEvent_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 priority_increment, u32 wait) {
  const auto event = ObjectOf<XEvent>(record.host_address());
  // The result 0 stands for a record without an object as well as for an event that was not set.
  return event ? event->Set(priority_increment, wait != 0) : 0;
}
QEL_EXPORT(KeSetEvent)

void KeSetEventBoostPriority_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 thread_out) {
  KeSetEvent_entry(record, 0, 0);
}
QEL_EXPORT(KeSetEventBoostPriority)

u32 KePulseEvent_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 priority_increment, u32 wait) {
  const auto event = ObjectOf<XEvent>(record.host_address());
  return event ? event->Pulse(priority_increment, wait != 0) : 0;
}
QEL_EXPORT(KePulseEvent)

u32 KeResetEvent_entry(MappedPtr<X_DISPATCH_HEADER> record) {
  const auto event = ObjectOf<XEvent>(record.host_address());
  return event ? event->Reset() : 0;
}
QEL_EXPORT(KeResetEvent)

// Semaphores.

X_STATUS NtCreateSemaphore_entry(MappedPtr<be_u32> handle_out,
                                 MappedPtr<X_OBJECT_ATTRIBUTES> attributes, i32 count, i32 limit) {
  return CreateObject<XSemaphore>(handle_out, attributes, [=](XSemaphore& semaphore) {
    // The answer of Initialize decides the call: false becomes kInvalidParameter in CreateObject.
    // The event, mutant and timer versions always return true there.
    return semaphore.Initialize(count, limit);
  });
}
QEL_EXPORT(NtCreateSemaphore)

X_STATUS NtReleaseSemaphore_entry(u32 handle, i32 release_count, MappedPtr<be_u32> previous_count) {
  const auto semaphore = LookupObject<XSemaphore>(handle);
  if (!semaphore) return status::kInvalidHandle;
  // The handle is checked first, so a bad handle with a count of 0 gives kInvalidHandle. A count
  // of 0 is refused too, so this call cannot serve to read the count; NtQuerySemaphore does that.
  if (release_count <= 0) return status::kInvalidParameter;
  i32 previous;
  // When the release is refused, `previous_count` stays as the caller left it.
  if (!semaphore->ReleaseSemaphore(release_count, &previous)) {
    return status::kSemaphoreLimitExceeded;
  }
  StoreResult(previous_count, static_cast<u32>(previous));
  return status::kSuccess;
}
QEL_EXPORT(NtReleaseSemaphore)

struct X_SEMAPHORE_INFORMATION {
  be_u32 count;
  be_u32 limit;
};

X_STATUS NtQuerySemaphore_entry(u32 handle, MappedPtr<X_SEMAPHORE_INFORMATION> out) {
  const auto semaphore = LookupObject<XSemaphore>(handle);
  if (!semaphore) return status::kInvalidHandle;
  *out = {static_cast<u32>(semaphore->count()), static_cast<u32>(semaphore->maximum_count())};
  return status::kSuccess;
}
QEL_EXPORT(NtQuerySemaphore)

void KeInitializeSemaphore_entry(MappedPtr<system::X_KSEMAPHORE> record, u32 count, u32 limit) {
  *record = {MakeDispatchHeader(record, system::kSemaphore, sizeof(system::X_KSEMAPHORE), count),
             limit};
}
QEL_EXPORT(KeInitializeSemaphore)

i32 KeReleaseSemaphore_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 priority_increment,
                             i32 release_count, u32 wait) {
  const auto semaphore = ObjectOf<XSemaphore>(record.host_address());
  // Stays 0 if no object belongs to the record. A refused release has no status to report it here,
  // unlike in NtReleaseSemaphore.
  i32 previous = 0;
  if (semaphore) semaphore->ReleaseSemaphore(release_count, &previous);
  return previous;
}
QEL_EXPORT(KeReleaseSemaphore)

// Mutants.

X_STATUS NtCreateMutant_entry(MappedPtr<be_u32> handle_out,
                              MappedPtr<X_OBJECT_ATTRIBUTES> attributes, u32 initial_owner) {
  return CreateObject<XMutant>(handle_out, attributes, [=](XMutant& mutant) {
    mutant.Initialize(initial_owner != 0);
    return true;
  });
}
QEL_EXPORT(NtCreateMutant)

X_STATUS NtReleaseMutant_entry(u32 handle, MappedPtr<be_u32> previous_count) {
  const auto mutant = LookupObject<XMutant>(handle);
  if (!mutant) return status::kInvalidHandle;
  // Read before the release, because the release changes it.
  const i32 previous = mutant->GetWaitHandle()->signal_state();
  const X_STATUS result = mutant->ReleaseMutant(0, false, false);
  // A failed release leaves the caller's variable untouched and hands on the status of
  // ReleaseMutant.
  if (result == status::kSuccess) StoreResult(previous_count, static_cast<u32>(previous));
  return result;
}
QEL_EXPORT(NtReleaseMutant)

struct X_KMUTANT {
  X_DISPATCH_HEADER header;
  system::X_LIST_ENTRY owned_mutants;
  be_u32 owner;
  be_u32 abandoned;
};
// The title reserves the memory for this record, so the size has to match the guest's: 24 bytes
// for header and list entry and 8 for the two words after them.
static_assert(sizeof(X_KMUTANT) == 32);

// The signal state is the reverse of ownership: `initial_owner` 0 gives 1, a free mutant, and any
// other value gives 0, a held one. The fields that are not named in the initializer become zero.
void KeInitializeMutant_entry(MappedPtr<X_KMUTANT> record, u32 initial_owner) {
  *record = {
      .header = MakeDispatchHeader(record, system::kMutant, sizeof(X_KMUTANT), initial_owner == 0)};
  // The object must be made by the thread that is to own it.
  if (initial_owner) ObjectOf<XMutant>(record.host_address());
}
QEL_EXPORT(KeInitializeMutant)

u32 KeReleaseMutant_entry(MappedPtr<X_DISPATCH_HEADER> record, u32 priority_increment, u32 abandon,
                          u32 wait) {
  const auto mutant = ObjectOf<XMutant>(record.host_address());
  // Taken from the guest's record before the release changes it. It is returned even when there is
  // no object to release.
  const u32 previous = record->signal_state;
  if (mutant) mutant->ReleaseMutant(priority_increment, abandon != 0, wait != 0);
  return previous;
}
QEL_EXPORT(KeReleaseMutant)

// Timers.

X_STATUS NtCreateTimer_entry(MappedPtr<be_u32> handle_out,
                             MappedPtr<X_OBJECT_ATTRIBUTES> attributes, u32 type) {
  return CreateObject<XTimer>(handle_out, attributes, [=](XTimer& timer) {
    timer.Initialize(type != 0);
    return true;
  });
}
QEL_EXPORT(NtCreateTimer)

X_STATUS NtSetTimerEx_entry(u32 handle, MappedPtr<be_u64> due_time, u32 routine, u32 routine_mode,
                            u32 routine_context, u32 resume, u32 period_ms,
                            MappedPtr<u8> previous_state) {
  const auto timer = LookupObject<XTimer>(handle);
  if (!timer) return status::kInvalidHandle;
  // The old state has to be fetched before SetTimer starts the timer anew. It is a single byte
  // here, whereas the event calls store a word.
  StoreResult(previous_state, static_cast<u8>(timer->GetWaitHandle()->signal_state()));
  // The time is loaded as a big-endian u64 and then reinterpreted as signed, because the sign
  // matters: KeSetTimerEx shows that a negative value counts from now.
  return timer->SetTimer(static_cast<i64>(u64{*due_time}), period_ms, routine, routine_context);
}
QEL_EXPORT(NtSetTimerEx)

X_STATUS NtCancelTimer_entry(u32 handle, MappedPtr<u8> current_state) {
  const auto timer = LookupObject<XTimer>(handle);
  if (!timer) return status::kInvalidHandle;
  const X_STATUS result = timer->Cancel();
  // Read after Cancel, so this is the state that the timer is left in, not the previous one as in
  // NtSetTimerEx.
  StoreResult(current_state, static_cast<u8>(timer->GetWaitHandle()->signal_state()));
  return result;
}
QEL_EXPORT(NtCancelTimer)

struct X_KTIMER {
  X_DISPATCH_HEADER header;
  be_u64 due_time;
  system::X_LIST_ENTRY timer_list;
  be_u32 dpc;
  be_u32 period_ms;

  // Nothing here clears `inserted` when a timer fires, so the flag alone is not enough. A periodic
  // timer runs until it is cancelled. One with period 0 runs only while the clock is below its due
  // time: with a due time of 5000 it still runs at 4999 and no longer at 5000.
  bool is_running() const {
    return header.inserted && (period_ms != 0 || chrono::Clock::QueryGuestSystemTime() < due_time);
  }
};
// 24 bytes for header and list entry, 8 for the due time and 8 for the last two words.
static_assert(sizeof(X_KTIMER) == 40);

// `type` is added to kNotificationTimer, so 0 gives exactly that type. Due time and period become
// zero, which makes is_running() false until the timer is set.
void KeInitializeTimerEx_entry(MappedPtr<X_KTIMER> record, u32 type) {
  *record = {
      .header = MakeDispatchHeader(record, system::kNotificationTimer + type, sizeof(X_KTIMER), 0)};
}
QEL_EXPORT(KeInitializeTimerEx)

// Gives whether the timer was running.
u32 KeSetTimerEx_entry(MappedPtr<X_KTIMER> record, i64 due_time, u32 period_ms, u32 dpc) {
  const auto timer = ObjectOf<XTimer>(record.host_address());
  if (!timer) return 0;
  if (dpc) QEL_LOG_WARN(log::krnl, "The deferred call {:08X} of a timer will not be made", dpc);
  // Has to come before the fields below are overwritten, since is_running() works from the old due
  // time and period.
  const bool was_running = record->is_running();
  const u64 due = static_cast<u64>(due_time);
  // The record holds an absolute time. A negative `due_time` is relative, and subtracting it as
  // unsigned wraps round to an addition: -10'000 gives the present time plus 10'000 units, or 1
  // ms. Other values are stored as they are.
  record->due_time = due_time < 0 ? chrono::Clock::QueryGuestSystemTime() - due : due;
  record->dpc = dpc;
  record->period_ms = period_ms;
  record->header.inserted = 1;
  // A timer that is due wakes threads, which may free the record.
  timer->SetTimer(due_time, period_ms, 0, 0);
  return was_running;
}
QEL_EXPORT(KeSetTimerEx)

u32 KeSetTimer_entry(MappedPtr<X_KTIMER> record, i64 due_time, u32 dpc) {
  // Period 0 makes the timer fire once.
  return KeSetTimerEx_entry(record, due_time, 0, dpc);
}
QEL_EXPORT(KeSetTimer)

u32 KeCancelTimer_entry(MappedPtr<X_KTIMER> record) {
  const auto timer = ObjectOf<XTimer>(record.host_address());
  if (!timer) return 0;
  // Asked before `inserted` is cleared, after which the answer would be false in every case.
  const bool was_running = record->is_running();
  timer->Cancel();
  record->header.inserted = 0;
  return was_running;
}
QEL_EXPORT(KeCancelTimer)

// Completion ports. They have no names.

X_STATUS NtCreateIoCompletion_entry(MappedPtr<be_u32> handle_out, u32 desired_access,
                                    u32 attributes, u32 thread_count) {
  system::KernelState* const kernel = system::kernel_state();
  const auto port = system::make_object<XIOCompletion>(kernel, XIOCompletion::FirstHandle::kLater);
  u32 handle;
  kernel->object_table()->AddHandle(port.get(), &handle);
  *handle_out = handle;
  return status::kSuccess;
}
QEL_EXPORT(NtCreateIoCompletion)

X_STATUS NtSetIoCompletion_entry(u32 handle, u32 key, u32 apc_context, X_STATUS status,
                                 u32 byte_count) {
  const auto port = LookupObject<XIOCompletion>(handle);
  if (!port) return status::kInvalidHandle;
  port->Queue({key, apc_context, status, byte_count});
  return status::kSuccess;
}
QEL_EXPORT(NtSetIoCompletion)

X_STATUS NtRemoveIoCompletion_entry(u32 handle, MappedPtr<be_u32> key,
                                    MappedPtr<be_u32> apc_context,
                                    MappedPtr<X_IO_STATUS_BLOCK> io_status,
                                    MappedPtr<be_u64> timeout) {
  const auto port = LookupObject<XIOCompletion>(handle);
  if (!port) return status::kInvalidHandle;
  // A timeout of zero and no timeout at all are different requests, so a null pointer is passed on
  // as null and not as 0. The copy turns the guest's big-endian value into a host one that Remove
  // can point to.
  const u64 limit = timeout ? u64{*timeout} : 0;
  XIOCompletion::Packet packet;
  const X_STATUS result = port->Remove(timeout ? &limit : nullptr, &packet);
  // Without a packet, a timeout included, none of the three outputs is written.
  if (result != status::kSuccess) return result;
  StoreResult(key, packet.key);
  StoreResult(apc_context, packet.apc_context);
  if (io_status) *io_status = {packet.status, packet.byte_count};
  return status::kSuccess;
}
QEL_EXPORT(NtRemoveIoCompletion)

}  // namespace qel::kernel::xboxkrnl

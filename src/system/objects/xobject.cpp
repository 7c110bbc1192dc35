/*
 * Connects the host's kernel objects with their records in guest memory and carries out waits on
 * them. A record is either created here for a host object, or belongs to the guest and gets a host
 * object on first use, found again through a tie in its wait list. Waits go to the objects' host
 * handles, while the signal state in the record is a copy that is written afterwards. The base
 * parts of saving and restoring an object are here too, and derived classes add their own data
 * behind them.
 */
#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xevent.h>
#include <qel/system/xfile.h>
#include <qel/system/xmemory.h>
#include <qel/system/xmodule.h>
#include <qel/system/xmutant.h>
#include <qel/system/xnotifylistener.h>
#include <qel/system/xobject.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xsymboliclink.h>
#include <qel/system/xthread.h>
#include <qel/system/xtimer.h>
#include <qel/thread/atomic.h>
#include <qel/thread/mutex.h>
#include <qel/thread/wait.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <iterator>
#include <vector>

namespace qel::system {
namespace {

using thread::WaitHandle;
using thread::WaitResult;

// The header that precedes each object in the console's kernel.
struct ObjectHeader {
  u8 unknown_00[16];
  be_u32 type;
  u8 unknown_14[4];
};
static_assert(sizeof(ObjectHeader) == 24);
// Space reserved behind each record that CreateNative makes; the header's type field points to it.
constexpr u32 kObjectTypeSize = 28;

// Only the kernel uses a record's wait list. While a host object is attached to the record, the
// list's first word holds a handle of that object, marked by a bit that is never set in a link.
// Guest code that reinitialises the record thereby detaches the object.
constexpr u32 kHandleMark = 1;

volatile i32* TieOf(void* record) {
  return reinterpret_cast<volatile i32*>(&static_cast<X_DISPATCH_HEADER*>(record)->wait_list.flink);
}

WaitHandle* WaitHandleOf(XObject& object) {
  // Objects without a wait handle share this event, so a wait on them ends at once. It needs a
  // manual reset, or the first wait would use it up, and it is never freed.
  static WaitHandle* const always_signalled = thread::Event::CreateManualResetEvent(true).release();
  WaitHandle* const handle = object.GetWaitHandle();
  return handle ? handle : always_signalled;
}

std::chrono::milliseconds ToMilliseconds(const u64* timeout) {
  // Guest durations are negative counts of 100 ns. For -15,000 the sum is 15,000 + 9,999, and
  // dividing by 10,000 gives 2 ms, rounded up from 1.5.
  constexpr u64 kUnitsPerMillisecond = 10'000;
  // Keeps the cast to 32 bits below from wrapping a very long wait into a short one.
  constexpr u64 kLongest = 0xFFFFFFFE;
  if (!timeout) return std::chrono::milliseconds(-1);
  if (static_cast<i64>(*timeout) >= 0) return std::chrono::milliseconds(0);
  // A wait may exceed its timeout, but must not end early.
  const u64 duration = (0 - *timeout + kUnitsPerMillisecond - 1) / kUnitsPerMillisecond;
  return std::chrono::milliseconds(
      chrono::Clock::ScaleGuestDurationMillis(u32(std::min(duration, kLongest))));
}

// An abandoned mutant has still been acquired by the waiter, so it counts as taken just like a
// success.
bool IsTaken(WaitResult result) {
  return result == WaitResult::kSuccess || result == WaitResult::kAbandoned;
}

X_STATUS ToStatus(WaitResult result) {
  switch (result) {
    case WaitResult::kSuccess:
      return status::kSuccess;
    case WaitResult::kAbandoned:
      return status::kAbandoned;
    case WaitResult::kUserCallback:
      return status::kUserApc;
    case WaitResult::kTimeout:
      return status::kTimeout;
    case WaitResult::kFailed:
      break;
  }
  return status::kUnsuccessful;
}

// The wait layer reports only that signalling failed, so the reason is derived from the type of
// the object that was to be signalled.
X_STATUS SignalFailure(XObject::Type type) {
  switch (type) {
    case XObject::Type::kMutant:
      return status::kMutantNotOwned;
    case XObject::Type::kSemaphore:
      return status::kSemaphoreLimitExceeded;
    default:
      return status::kObjectTypeMismatch;
  }
}

// References to the objects of a wait. They belong to the kernel's thread, because a wait may end
// it without destroying what is on the stack.
class HeldReferences {
 public:
  explicit HeldReferences(std::span<object_ref<XObject>> objects) {
    // The references are moved, not copied, so the caller's span no longer holds them.
    std::ranges::move(objects, std::back_inserter(all_));
  }
  // Callbacks in an alertable wait may wait in turn, so there may be others before these.
  ~HeldReferences() { all_.resize(first_); }
  HeldReferences(const HeldReferences&) = delete;
  HeldReferences& operator=(const HeldReferences&) = delete;

  // Looks the entry up anew on each call, because a nested wait may have made the vector
  // reallocate.
  XObject& operator[](std::size_t index) const { return *all_[first_ + index]; }

 private:
  std::vector<object_ref<XObject>> own_;  // for threads that are not kernel threads
  // The initialisers run in the order of declaration: all_ needs thread_ and own_, and first_ must
  // record the old size before the constructor's body appends anything.
  XThread* const thread_ = XThread::GetCurrentThread();
  std::vector<object_ref<XObject>>& all_ = thread_ ? thread_->wait_references() : own_;
  const std::size_t first_ = all_.size();
};

}  // namespace

XObject::XObject(KernelState* kernel_state, Type type, FirstHandle first_handle)
    : kernel_state_(kernel_state), type_(type) {
  // With kLater the creator adds the handle itself, once the object is ready to be found.
  if (kernel_state && first_handle == FirstHandle::kNow) {
    kernel_state->object_table()->AddHandle(this, nullptr);
  }
}

XObject::XObject(Type type) : type_(type) {}

XObject::~XObject() {
  // The allocation began at the header, 24 bytes before the address the guest knows. Records that
  // belong to the guest are left alone.
  if (owns_guest_record_) memory()->SystemHeapFree(guest_object() - sizeof(ObjectHeader));
}

memory::Memory* XObject::memory() const { return kernel_state_->memory(); }

void XObject::RetainHandle() { kernel_state_->object_table()->RetainHandle(handle()); }

bool XObject::ReleaseHandle() {
  return kernel_state_->object_table()->ReleaseHandle(handle()) == status::kSuccess;
}

u32 XObject::guest_object() const {
  const u8* const record = guest_record<u8>();
  return record ? memory()->HostToGuestVirtual(record) : 0;
}

u32 XObject::GetOrCreateGuestObject() {
  // The first check spares the lock once a record exists. The second catches a thread that created
  // the record while this one waited for the lock; without it the object could get two.
  if (!guest_record<u8>()) {
    const auto lock = thread::global_critical_region::Acquire();
    if (!guest_record<u8>() && CreateNative<X_DISPATCH_HEADER>()) {
      // The system heap is never watched, so it may be written under the lock.
      guest_record<X_DISPATCH_HEADER>()->type = dispatcher_type_;
      // WriteSignalState reads the wait handle, so an object without one has no state to publish.
      if (GetWaitHandle()) PublishSignalState();
    }
  }
  return guest_object();
}

u8* XObject::CreateNative(u32 size) {
  // The type follows the record at the next multiple of 4. A record of 18 bytes gives (24 + 18 +
  // 3) & ~3 = 44, so 72 bytes are allocated in all.
  const u32 type_offset = (u32(sizeof(ObjectHeader)) + size + 3) & ~3u;
  const u32 address = memory()->SystemHeapAlloc(type_offset + kObjectTypeSize);
  // Nothing has been changed yet, so after a failed allocation the object simply remains without a
  // record.
  if (address == 0) return nullptr;
  auto* const header = memory()->TranslateVirtual<ObjectHeader*>(address);
  header->type = address + type_offset;
  u8* const record = reinterpret_cast<u8*>(header + 1);
  owns_guest_record_ = true;
  guest_record_ = record;
  if (handle() != 0) kernel_state_->object_table()->AddRecord(record, this);
  return record;
}

std::unique_lock<std::mutex> XObject::LockRecord() {
  // Its holder leaves sooner than this thread could sleep and wake, unless it lost the processor.
  for (int tries = 100; tries > 0; --tries) {
    std::unique_lock lock(record_mutex_, std::try_to_lock);
    if (lock) return lock;
    __builtin_ia32_pause();
  }
  // After 100 failed tries the thread blocks instead of using up more processor time.
  return std::unique_lock(record_mutex_);
}

void XObject::WriteSignalState() {
  // The devices' view of physical memory is never watched. The fault of a watched page would wait
  // for the global critical region, whose owner may wait for the mutex.
  const u32 physical_address = memory()->GetPhysicalAddress(guest_object());
  // The value 0xFFFFFFFF means that the record has no physical address, so it is written through
  // its virtual one.
  auto* const record = physical_address == 0xFFFFFFFF
                           ? guest_record<X_DISPATCH_HEADER>()
                           : memory()->TranslatePhysical<X_DISPATCH_HEADER*>(physical_address);
  auto* const state = reinterpret_cast<volatile i32*>(&record->signal_state);
  const WaitHandle& handle = *GetWaitHandle();
  // Waits take the object without the mutex. Whoever writes last looks last, and so leaves the true
  // state.
  i32 written;
  // Suppose 1 is read and a wait then takes the object. After 1 has been stored, the check reads
  // 0, so a second pass stores 0.
  do {
    written = handle.signal_state();
    thread::atomic_exchange(byte_swap(written), state);
  } while (handle.signal_state() != written);
}

// Finds the object behind a record in three steps: through the tie, through the table of records,
// and finally by building one from the record's contents. The result is null only for an odd
// address or a record of unknown type.
object_ref<XObject> XObject::GetNativeObject(KernelState* kernel_state, void* record) {
  // Titles also pass on the value that stands for a session, which is no address of theirs.
  if (reinterpret_cast<std::uintptr_t>(record) % 2 != 0) return nullptr;
  util::ObjectTable& table = *kernel_state->object_table();
  volatile i32* const tie = TieOf(record);
  while (true) {
    const i32 before = *tie;
    // A handle 0xF8000004 is stored as 0xF8000005 in the guest's byte order, and subtracting the
    // mark gives it back. The word may also be an ordinary link or a copy from another record, so
    // the object found must point back to this very record.
    const u32 handle = byte_swap(static_cast<u32>(before)) - kHandleMark;
    object_ref<XObject> object = table.LookupObject(handle);
    if (object && object->guest_record<void>() == record) return object;

    // The runtime's own records carry no tie.
    object = table.FindRecord(record);
    // An entry for a record of the guest's own is not enough here, because the guest may have
    // reinitialised that record and so detached the object.
    if (object && object->owns_guest_record_) return object;

    object = CreateFromRecord(kernel_state, record);
    if (!object) return nullptr;
    const u32 after = byte_swap(object->handle() + kHandleMark);
    // Succeeds only if the word is still the one read at the top of the loop. Otherwise the new
    // object is given up, and the next round reads the tie that the other thread left.
    if (thread::atomic_cas(before, static_cast<i32>(after), tie)) {
      table.AddRecord(record, object.get());
      return object;
    }
    // Another thread was faster.
    object->ReleaseHandle();
  }
}

// Builds a host object that starts in the state the record describes. It does not write the tie;
// GetNativeObject does that, since several threads may get here with the same record.
object_ref<XObject> XObject::CreateFromRecord(KernelState* kernel_state, void* record) {
  const auto& header = *static_cast<const X_DISPATCH_HEADER*>(record);
  const i32 signal_state = static_cast<i32>(header.signal_state.get());
  // The handle comes last, so that the table cannot hand out an object that has no host object
  // behind it yet.
  const auto create = [&]<typename T>(auto... arguments) {
    auto object = make_object<T>(kernel_state, FirstHandle::kLater);
    object->SetNativePointer(record);
    object->Initialize(arguments...);
    kernel_state->object_table()->AddHiddenHandle(object.get());
    return object;
  };
  switch (header.type) {
    case kNotificationEvent:
    case kSynchronizationEvent:
      return create.template operator()<XEvent>(header.type == kNotificationEvent,
                                                signal_state > 0);
    case kMutant:
      // A mutant's state is positive while it is free, so zero or less makes the new one start out
      // owned.
      return create.template operator()<XMutant>(signal_state <= 0);
    case kSemaphore: {
      const u32 limit = static_cast<const X_KSEMAPHORE*>(record)->limit;
      const i32 count = std::max(signal_state, 0);
      // The limit is raised where needed so that it is at least 1 and not below the count. A state
      // of 5 with a limit of 3 gives 5 and 5; a state of -2 with a limit of 0 gives 0 and 1.
      return create.template operator()<XSemaphore>(count,
                                                    std::max({static_cast<i32>(limit), count, 1}));
    }
    case kNotificationTimer:
    case kSynchronizationTimer:
      return create.template operator()<XTimer>(header.type == kSynchronizationTimer);
    default:
      QEL_LOG_ERROR(log::krnl, "No kernel object can stand behind the record of type {} at {:08X}",
                    header.type, kernel_state->memory()->HostToGuestVirtual(record));
      return nullptr;
  }
}

X_STATUS XObject::Wait(u32 wait_reason, u32 processor_mode, u32 alertable, const u64* timeout) {
  XThread::CheckTitleTermination();
  const WaitResult result =
      thread::Wait(WaitHandleOf(*this), alertable != 0, ToMilliseconds(timeout));
  // After a timeout or a user callback the object has not been taken, so its callback must not
  // run.
  if (IsTaken(result)) WaitCallback();
  // Checked again because the wait may have lasted for any length of time since the first check.
  XThread::CheckTitleTermination();
  return ToStatus(result);
}

X_STATUS XObject::WaitFor(object_ref<XObject> object, u32 wait_reason, u32 processor_mode,
                          u32 alertable, const u64* timeout) {
  // Takes over the caller's reference, so the object outlives the wait even if its last handle is
  // closed meanwhile.
  const HeldReferences held({&object, 1});
  return held[0].Wait(wait_reason, processor_mode, alertable, timeout);
}

X_STATUS XObject::SignalAndWait(object_ref<XObject> signal_object, object_ref<XObject> wait_object,
                                u32 wait_reason, u32 processor_mode, u32 alertable,
                                const u64* timeout) {
  object_ref<XObject> objects[] = {std::move(signal_object), std::move(wait_object)};
  const HeldReferences held(objects);
  XThread::CheckTitleTermination();
  WaitHandle* const to_signal = held[0].GetWaitHandle();
  // The object to signal needs a real handle, whereas the one to wait for may fall back on the
  // event that is always signalled.
  if (!to_signal) return status::kObjectTypeMismatch;
  const WaitResult result = thread::SignalAndWait(to_signal, WaitHandleOf(held[1]), alertable != 0,
                                                  ToMilliseconds(timeout));
  // Returns before anything is published, and the status names the signalling as the cause.
  if (result == WaitResult::kFailed) return SignalFailure(held[0].type());
  // The guest record is updated only now, because signalling and waiting must be atomic.
  held[0].PublishSignalState();
  if (IsTaken(result)) held[1].WaitCallback();
  XThread::CheckTitleTermination();
  return ToStatus(result);
}

X_STATUS XObject::WaitMultiple(std::span<object_ref<XObject>> objects, u32 wait_type,
                               u32 wait_reason, u32 processor_mode, u32 alertable,
                               const u64* timeout) {
  constexpr std::size_t kMaximumCount = 64;
  const std::size_t count = objects.size();
  // This must precede the loop below, which fills an array of exactly 64 handles.
  if (count == 0 || count > kMaximumCount) return status::kInvalidParameter;
  const HeldReferences held(objects);
  XThread::CheckTitleTermination();
  std::array<WaitHandle*, kMaximumCount> handles;
  for (std::size_t i = 0; i < count; ++i) handles[i] = WaitHandleOf(held[i]);
  const bool wait_all = wait_type == 0;
  const auto [result, index] = thread::WaitMultiple(handles.data(), count, wait_all, alertable != 0,
                                                    ToMilliseconds(timeout));
  if (result == WaitResult::kFailed) return status::kInvalidParameter;
  if (IsTaken(result)) {
    // A wait for all has taken each object, so each gets its callback. A wait for any has taken
    // just the one at the index, and the others must stay as they are.
    const std::size_t first = wait_all ? 0 : index;
    const std::size_t end = wait_all ? count : index + 1;
    for (std::size_t i = first; i < end; ++i) held[i].WaitCallback();
  }
  XThread::CheckTitleTermination();
  // The index is added to the status: if a wait for any takes the third object, the result is
  // kSuccess + 2, or kAbandoned + 2 for an abandoned mutant. Other results are returned unchanged.
  return ToStatus(result) + (IsTaken(result) ? u32(index) : 0);
}

// The order of the fields is the format: RestoreObject reads them in the same order, and derived
// classes write their data after these.
bool XObject::SaveObject(stream::ByteStream* stream) {
  const auto handles = kernel_state_->object_table()->GetHandles(*this);
  stream->Write(u32(handles.size()));
  for (const auto& handle : handles) stream->Write(handle);
  stream->Write(object_name_);
  stream->Write(guest_object());
  stream->Write(owns_guest_record_);
  return true;
}

bool XObject::RestoreObject(stream::ByteStream* stream) {
  util::ObjectTable& table = *kernel_state_->object_table();
  std::vector<util::ObjectTable::SavedHandle> handles(stream->Read<u32>());
  // All common fields are read before the first step that can fail, so the stream then stands
  // behind them in either case.
  for (auto& handle : handles) handle = stream->Read<util::ObjectTable::SavedHandle>();
  const auto name = stream->Read<std::string>();
  const u32 guest_object = stream->Read<u32>();
  const bool owns_guest_record = stream->Read<bool>();
  // Comes before the name, whose mapping needs the object's handle.
  if (!table.RestoreHandles(this, handles)) return false;
  if (!name.empty()) table.AddNameMapping(name, handle());
  if (guest_object != 0) {
    // No record is allocated, since the saved address is taken to hold it already. The flag
    // decides whether the destructor frees that memory.
    owns_guest_record_ = owns_guest_record;
    SetNativePointer(memory()->TranslateVirtual(guest_object));
    table.AddRecord(guest_record<void>(), this);
  }
  return true;
}

// The caller supplies the type and the class reads the rest. For a type without a case, nothing is
// read from the stream.
object_ref<XObject> XObject::Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream) {
  switch (type) {
    case Type::kEvent:
      return XEvent::Restore(kernel_state, stream);
    case Type::kFile:
      return XFile::Restore(kernel_state, stream);
    case Type::kModule:
      return XModule::Restore(kernel_state, stream);
    case Type::kMutant:
      return XMutant::Restore(kernel_state, stream);
    case Type::kNotifyListener:
      return XNotifyListener::Restore(kernel_state, stream);
    case Type::kSemaphore:
      return XSemaphore::Restore(kernel_state, stream);
    case Type::kSymbolicLink:
      return XSymbolicLink::Restore(kernel_state, stream);
    case Type::kThread:
      return XThread::Restore(kernel_state, stream);
    default:
      QEL_LOG_ERROR(log::sys, "No saved kernel object has the type {}", static_cast<u32>(type));
      return nullptr;
  }
}

}  // namespace qel::system

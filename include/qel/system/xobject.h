#pragma once

#include <qel/thread/host_code.h>
#include <qel/types.h>

#include <atomic>
#include <cstddef>
#include <mutex>
#include <span>
#include <string>
#include <utility>

namespace qel::memory {
class Memory;
}
namespace qel::stream {
class ByteStream;
}
namespace qel::thread {
class WaitHandle;
}

namespace qel::system {

class KernelState;
namespace util {
class ObjectTable;
}

// One reference to a kernel object, or none. Copying retains, destroying releases.
template <typename T>
class object_ref {
 public:
  object_ref() = default;
  object_ref(std::nullptr_t) {}
  // Takes over a reference that the caller holds.
  explicit object_ref(T* owned) : value_(owned) {}
  object_ref(const object_ref& other) : value_(other.value_) {
    if (value_) value_->Retain();
  }
  object_ref(object_ref&& other) noexcept : value_(std::exchange(other.value_, nullptr)) {}
  template <typename U>
    requires std::is_convertible_v<U*, T*>
  object_ref(object_ref<U> other) : value_(other.release()) {}
  ~object_ref() { reset(); }

  object_ref& operator=(object_ref other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }

  T* get() const { return value_; }
  T* operator->() const { return value_; }
  T& operator*() const { return *value_; }
  explicit operator bool() const { return value_ != nullptr; }
  bool operator==(const object_ref& other) const = default;

  T* release() { return std::exchange(value_, nullptr); }
  void reset() {
    if (T* value = release()) value->Release();
  }

 private:
  T* value_ = nullptr;
};

// Adds a reference to an object that the caller does not own.
template <typename T>
object_ref<T> retain_object(T* object) {
  if (object) object->Retain();
  return object_ref<T>(object);
}

template <typename T, typename... Args>
object_ref<T> make_object(Args&&... args) {
  return object_ref<T>(new T(std::forward<Args>(args)...));
}

// The base of every kernel object. Objects are reference-counted; the handle table holds one
// reference while any handle to the object is open.
//
// Guest code refers to an object by handle, by the address of its record in guest memory, or both.
// The records of waitable objects begin with an X_DISPATCH_HEADER. Guest code may initialise such a
// record itself; the object is then created when the record is first passed to the kernel.
class XObject {
 public:
  enum class Type : u32 {
    kUndefined = 0,
    kEnumerator = 1,
    kEvent = 2,
    kFile = 3,
    kIOCompletion = 4,
    kModule = 5,
    kMutant = 6,
    kNotifyListener = 7,
    kSemaphore = 8,
    kSession = 9,
    kSocket = 10,
    kSymbolicLink = 11,
    kThread = 12,
    kTimer = 13,
  };

  // When an object gets its first handle: in the constructor, or from its creator, who calls the
  // object table once it is initialized. From then on, other threads may find and use it.
  enum class FirstHandle { kNow, kLater };

  // Starts with one reference, the creator's.
  XObject(KernelState* kernel_state, Type type, FirstHandle first_handle = FirstHandle::kNow);
  // For objects without a handle.
  explicit XObject(Type type);
  virtual ~XObject();
  XObject(const XObject&) = delete;
  XObject& operator=(const XObject&) = delete;

  // Returns false for types and states that cannot be saved.
  virtual bool Save(stream::ByteStream* /*stream*/) { return false; }
  // Called on the waiting thread when a wait on this object has succeeded.
  virtual void WaitCallback() {}
  // Null if the object is not waitable; a wait on it then succeeds at once.
  virtual thread::WaitHandle* GetWaitHandle() { return nullptr; }

  Type type() const { return type_; }
  KernelState* kernel_state() const { return kernel_state_; }
  memory::Memory* memory() const;

  // Objects that the guest never created; saved states leave them out.
  bool is_host_object() const { return host_object_; }

  // The object's name in the object table, or empty.
  const std::string& object_name() const { return object_name_; }

  // The first open handle, or 0.
  u32 handle() const { return handle_.load(std::memory_order_relaxed); }

  void Retain() { references_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }
  // Increment and decrement the reference count of the first handle.
  void RetainHandle();
  bool ReleaseHandle();

  // The guest address of this object's record, or 0.
  u32 guest_object() const;
  template <typename T>
  T* guest_record() const {
    return reinterpret_cast<T*>(guest_record_.load(std::memory_order_acquire));
  }
  // Like guest_object(), but creates the record if there is none; returns 0 when out of memory. A
  // caller that hands the address to guest code must retain the handle, because GetNativeObject
  // finds only objects with an open handle.
  u32 GetOrCreateGuestObject();

  // The object of a record in guest memory, created on first use if guest code initialised the
  // record itself. Null if the record is not a waitable object's.
  static object_ref<XObject> GetNativeObject(KernelState* kernel_state, void* record);
  // Also null if the object has another type.
  template <typename T>
  static object_ref<T> GetNativeObject(KernelState* kernel_state, void* record) {
    return object_cast<T>(GetNativeObject(kernel_state, record));
  }
  template <typename T>
  static object_ref<T> object_cast(object_ref<XObject> object) {
    if (!object || object->type() != T::kObjectType) return nullptr;
    return object_ref<T>(static_cast<T*>(object.release()));
  }

  // Waits until the object is signalled. `timeout` is in units of 100 ns, null for none: a negative
  // value is relative, in guest time, and any other has already expired. Returns kSuccess,
  // kAbandoned, kUserApc or kTimeout.
  //
  // A wait ends a guest thread without unwinding when the thread or its title is terminated. Kernel
  // calls therefore use the functions below, which take over the caller's references and release
  // them even then.
  X_STATUS Wait(u32 wait_reason, u32 processor_mode, u32 alertable, const u64* timeout);
  static X_STATUS WaitFor(object_ref<XObject> object, u32 wait_reason, u32 processor_mode,
                          u32 alertable, const u64* timeout);
  // The runtime's own waits, which APCs do not interrupt.
  X_STATUS Wait(const u64* timeout = nullptr) { return Wait(0, 0, false, timeout); }
  static X_STATUS WaitFor(object_ref<XObject> object) {
    return WaitFor(std::move(object), 0, 0, false, nullptr);
  }
  // Atomically signals the first object and starts waiting for the second.
  static X_STATUS SignalAndWait(object_ref<XObject> signal_object, object_ref<XObject> wait_object,
                                u32 wait_reason, u32 processor_mode, u32 alertable,
                                const u64* timeout);
  // Waits for all objects when `wait_type` is 0, else for any; the status is then kSuccess or
  // kAbandoned plus the object's index. Takes at most 64 objects, and no duplicates when waiting
  // for all.
  static X_STATUS WaitMultiple(std::span<object_ref<XObject>> objects, u32 wait_type,
                               u32 wait_reason, u32 processor_mode, u32 alertable,
                               const u64* timeout);

  // Null when the record cannot be read.
  static object_ref<XObject> Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream);

 protected:
  // The state common to all types: handles, name and guest record.
  bool SaveObject(stream::ByteStream* stream);
  bool RestoreObject(stream::ByteStream* stream);

  // Allocates a zeroed record of `size` bytes in guest memory, which the object owns. Returns null
  // when out of memory.
  u8* CreateNative(u32 size);
  template <typename T>
  T* CreateNative() {
    return reinterpret_cast<T*>(CreateNative(sizeof(T)));
  }
  // Attaches a record that guest code owns.
  void SetNativePointer(void* record) { guest_record_ = static_cast<u8*>(record); }

  // Copies the signal state into the guest record, for guest code that reads it directly. Call
  // after every wait that may have changed the state; SignalStateChange does it for other changes.
  // Only for types whose record begins with an X_DISPATCH_HEADER.
  void PublishSignalState() {
    if (!guest_record<void>()) return;
    const thread::HostCodeScope host_code;
    const auto lock = LockRecord();
    WriteSignalState();
  }

  // Called once the last handle is closed, while others may still hold references.
  virtual void OnHandlesClosed() {}

  void set_host_object(bool host_object) { host_object_ = host_object; }

  KernelState* const kernel_state_ = nullptr;
  // The type field of the record's X_DISPATCH_HEADER.
  u8 dispatcher_type_ = 0;

 private:
  friend class SignalStateChange;
  friend class util::ObjectTable;

  static object_ref<XObject> CreateFromRecord(KernelState* kernel_state, void* record);
  std::unique_lock<std::mutex> LockRecord();
  void WriteSignalState();

  std::atomic<i32> references_{1};
  const Type type_;
  bool host_object_ = false;
  bool owns_guest_record_ = false;
  std::atomic<u8*> guest_record_{nullptr};
  std::mutex record_mutex_;  // for the signal state in the record
  // Both are written by the object table.
  std::atomic<u32> handle_{0};
  std::string object_name_;
};

}  // namespace qel::system

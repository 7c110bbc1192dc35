#pragma once

#include <qel/types.h>

#include <atomic>
#include <string>
#include <utility>
#include <vector>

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

// A new reference to an object that somebody else keeps alive.
template <typename T>
object_ref<T> retain_object(T* object) {
  if (object) object->Retain();
  return object_ref<T>(object);
}

template <typename T, typename... Args>
object_ref<T> make_object(Args&&... args) {
  return object_ref<T>(new T(std::forward<Args>(args)...));
}

// The base of every kernel object. An object lives while somebody holds a reference; the handle
// table holds one for as long as one of the object's handles is open.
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

  // Starts with one reference, the creator's, and a first handle in the kernel state's object
  // table.
  XObject(KernelState* kernel_state, Type type);
  // For objects that no handle names.
  explicit XObject(Type type);
  virtual ~XObject();
  XObject(const XObject&) = delete;
  XObject& operator=(const XObject&) = delete;

  virtual bool Save(stream::ByteStream* stream);
  // Called on the waiting thread when a wait on this object has succeeded.
  virtual void WaitCallback() {}
  // What a wait on this object waits on; null when it cannot be waited on, and then a wait succeeds
  // at once.
  virtual thread::WaitHandle* GetWaitHandle() { return nullptr; }

  Type type() const { return type_; }
  KernelState* kernel_state() const { return kernel_state_; }
  memory::Memory* memory() const;

  // Objects that the guest never created; saved states leave them out.
  bool is_host_object() const { return host_object_; }

  const std::string& object_name() const { return object_name_; }
  void set_object_name(std::string name) { object_name_ = std::move(name); }

  // The first handle, or 0.
  u32 handle() const { return handles_.empty() ? 0 : handles_.front(); }
  // Kept by the object table, under the global critical region.
  std::vector<u32>& handles() { return handles_; }

  void Retain();
  void Release();
  // One count more or less on the first handle.
  void RetainHandle();
  bool ReleaseHandle();

  // The guest's record of this object, or 0.
  u32 guest_object() const { return guest_object_; }
  template <typename T>
  T* guest_record() const {
    return reinterpret_cast<T*>(guest_record_);
  }

  // Waits until the object is signalled. `timeout` is a guest time in units of 100 ns (negative:
  // relative), null for no limit. 0 signalled, 0x80 abandoned, 0xC0 a user callback ran, 0x102
  // timed out.
  X_STATUS Wait(u32 wait_reason, u32 processor_mode, u32 alertable, const u64* timeout);
  static X_STATUS SignalAndWait(XObject* signal_object, XObject* wait_object, u32 wait_reason,
                                u32 processor_mode, u32 alertable, const u64* timeout);
  static X_STATUS WaitMultiple(u32 count, XObject** objects, u32 wait_type, u32 wait_reason,
                               u32 processor_mode, u32 alertable, const u64* timeout);

  // The kernel object behind a record that guest code made itself, created on first use. The caller
  // gets a reference.
  static object_ref<XObject> GetNativeObject(KernelState* kernel_state, void* guest_record,
                                             i32 as_type = -1);
  template <typename T>
  static object_ref<T> GetNativeObject(KernelState* kernel_state, void* guest_record,
                                       i32 as_type = -1) {
    object_ref<XObject> object = GetNativeObject(kernel_state, guest_record, as_type);
    if (!object || object->type() != T::kObjectType) return nullptr;
    return object_ref<T>(static_cast<T*>(object.release()));
  }

  static object_ref<XObject> Restore(KernelState* kernel_state, Type type,
                                     stream::ByteStream* stream);

 protected:
  // The part of a saved object that all kinds share: type, handles, name.
  bool SaveObject(stream::ByteStream* stream);
  bool RestoreObject(stream::ByteStream* stream);

  // Gives the object a record of `size` bytes in guest memory, freed with it. Null when there is no
  // memory.
  u8* CreateNative(u32 size);
  template <typename T>
  T* CreateNative() {
    return reinterpret_cast<T*>(CreateNative(sizeof(T)));
  }
  // Binds the object to a record that guest code owns.
  void SetNativePointer(u32 guest_address);

  void set_host_object(bool host_object) { host_object_ = host_object; }

  KernelState* const kernel_state_ = nullptr;

 private:
  std::atomic<i32> references_{1};
  const Type type_;
  bool host_object_ = false;
  bool owns_guest_object_ = false;
  u32 guest_object_ = 0;
  u8* guest_record_ = nullptr;
  std::string object_name_;
  std::vector<u32> handles_;
};

}  // namespace qel::system

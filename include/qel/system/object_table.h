#pragma once

#include <qel/string/string_key.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <array>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::system::util {

// The guest's handles. A handle counts how often it was opened; while the count is above 0 the
// table holds a reference to the object. Everything here is guarded by the global critical region;
// objects are destroyed outside it, unless the caller holds it.
class ObjectTable {
 public:
  ObjectTable() = default;
  ~ObjectTable() { Reset(); }
  ObjectTable(const ObjectTable&) = delete;
  ObjectTable& operator=(const ObjectTable&) = delete;

  // Opens a further handle.
  X_STATUS AddHandle(XObject* object, u32* handle_out);
  // The same for an object that the runtime made for itself. The guest never gets this handle and
  // never had it: it may close or signal any that it had once more.
  void AddHiddenHandle(XObject* object);
  // Exchanges the object's only handle for a hidden one.
  void Hide(XObject* object);
  X_STATUS DuplicateHandle(u32 handle, u32* handle_out);
  X_STATUS RetainHandle(u32 handle);
  X_STATUS ReleaseHandle(u32 handle);
  // Closes the handle regardless of its count.
  X_STATUS RemoveHandle(u32 handle);
  // Takes the object away from the guest. Its handles lead nowhere then, but none of them is given
  // out again until the guest has closed it: it would close another object.
  void Revoke(XObject* object);

  // A new reference, or null for 0, 0xFFFFFFFF and any handle that is not open; 0xFFFFFFFE is the
  // calling thread. `already_locked` means that the caller holds the global critical region.
  object_ref<XObject> LookupObject(u32 handle, bool already_locked = false);
  // Null also when the object is of another kind.
  template <typename T>
  object_ref<T> LookupObject(u32 handle, bool already_locked = false) {
    return XObject::object_cast<T>(LookupObject(handle, already_locked));
  }

  std::vector<object_ref<XObject>> GetObjectsByType(XObject::Type type);
  template <typename T>
  std::vector<object_ref<T>> GetObjectsByType() {
    std::vector<object_ref<T>> result;
    for (auto& object : GetObjectsByType(T::kObjectType)) {
      result.emplace_back(static_cast<T*>(object.release()));
    }
    return result;
  }
  std::vector<object_ref<XObject>> GetAllObjects();

  // Names compare without regard to case, and last as long as the object has an open handle.
  X_STATUS AddNameMapping(std::string_view name, u32 handle);
  void RemoveNameMapping(std::string_view name);
  // Opens the object of that name once more.
  X_STATUS GetObjectByName(std::string_view name, u32* handle_out);

  // Objects save their handles themselves. The table saves which handles are in use, so that they
  // are not reused before their objects are restored.
  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);
  // Closes every handle.
  void Reset();

 private:
  friend class system::XObject;

  static constexpr u32 kNone = 0xFFFFFFFF;

  struct Slot {
    XObject* object = nullptr;  // null for a free slot and for a revoked handle
    u32 open_count : 31 = 0;    // 0 for a free slot
    u32 is_hidden : 1 = 0;      // also while it is free
    // The next free slot, or the next of the same object.
    u32 next = kNone;
  };
  struct SavedHandle {
    u32 handle;
    u32 open_count;
  };

  // Handles are multiples of 4, from 4 up.
  static u32 HandleOf(u32 index) { return (index + 1) * 4; }
  static u32 IndexOf(u32 handle) { return handle / 4 - 1; }

  X_STATUS Close(u32 handle, u32 count);
  // These require the lock.
  u32 TakeFreeSlot(bool is_hidden);
  // Null for a handle that is not open. One that was revoked is.
  Slot* FindSlot(u32 handle);
  void Tie(u32 index, XObject* object, u32 open_count);
  void Untie(u32 index);

  std::vector<SavedHandle> GetHandles(const XObject& object);
  // False when a handle is in use.
  bool RestoreHandles(XObject* object, std::span<const SavedHandle> handles);

  // The object attached to a record in guest memory, or null.
  object_ref<XObject> FindRecord(const void* record);
  // The object that had the record before loses its handles.
  void AddRecord(const void* record, XObject* object);

  std::vector<Slot> slots_;
  // The slot that was freed last, of the guest's and of the hidden ones.
  std::array<u32, 2> first_free_{kNone, kNone};
  // Objects with an open handle.
  std::unordered_map<string::string_key_case, XObject*> names_;
  std::unordered_map<const void*, XObject*> records_;
};

}  // namespace qel::system::util

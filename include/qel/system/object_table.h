#pragma once

#include <qel/string/string_key.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::system::util {

// The guest's handles. A handle counts how often it was opened; while the count is above 0 the
// table holds a reference to the object. Everything here is guarded by the global critical region.
class ObjectTable {
 public:
  ObjectTable() = default;
  ~ObjectTable();
  ObjectTable(const ObjectTable&) = delete;
  ObjectTable& operator=(const ObjectTable&) = delete;

  X_STATUS AddHandle(XObject* object, u32* handle_out);
  X_STATUS DuplicateHandle(u32 handle, u32* handle_out);
  X_STATUS RetainHandle(u32 handle);
  X_STATUS ReleaseHandle(u32 handle);
  // Closes the handle whatever its count.
  X_STATUS RemoveHandle(u32 handle);

  // A new reference, or null for 0, for 0xFFFFFFFF and for what is no open handle; 0xFFFFFFFE is
  // the calling thread. `already_locked` says that the caller holds the global critical region.
  object_ref<XObject> LookupObject(u32 handle, bool already_locked = false);
  // Null also when the object is of another kind.
  template <typename T>
  object_ref<T> LookupObject(u32 handle, bool already_locked = false) {
    object_ref<XObject> object = LookupObject(handle, already_locked);
    if (!object || object->type() != T::kObjectType) return nullptr;
    return object_ref<T>(static_cast<T*>(object.release()));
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

  // Names compare without regard to case. A name holds no reference.
  X_STATUS AddNameMapping(std::string_view name, u32 handle);
  void RemoveNameMapping(std::string_view name);
  X_STATUS GetObjectByName(std::string_view name, u32* handle_out);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);
  // Puts a restored object back under the handle it had.
  X_STATUS RestoreHandle(u32 handle, XObject* object);
  // Closes every handle.
  void Reset();

 private:
  struct Slot {
    XObject* object = nullptr;
    u32 open_count = 0;
  };

  Slot* FindSlot(u32 handle);
  u32 FindFreeSlot();

  std::vector<Slot> slots_;
  u32 last_free_slot_ = 0;
  std::unordered_map<string::string_key_case, u32> names_;
};

}  // namespace qel::system::util

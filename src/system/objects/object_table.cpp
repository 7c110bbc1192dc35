/*
 * Maps handles to objects through a vector of slots, where a handle is another form of its slot's
 * index. A slot with an object owns one reference to it. The slots of one object form a chain
 * through `next` that starts at `object->handle()`, while free slots use `next` for the lists of
 * free slots. Tie and Untie keep these links and expect the global critical region to be held. It
 * also guards `names_` and `records_`, which own no reference: Untie drops an object's entries
 * with its last handle.
 */
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/object_table.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <limits>
#include <mutex>
#include <string>
#include <utility>

namespace qel::system::util {

using string::string_key_case;
using thread::global_critical_region;

X_STATUS ObjectTable::AddHandle(XObject* object, u32* handle_out) {
  const auto lock = global_critical_region::Acquire();
  const u32 index = TakeFreeSlot(false);
  Tie(index, object, 1);
  if (handle_out) *handle_out = HandleOf(index);
  return status::kSuccess;
}

void ObjectTable::AddHiddenHandle(XObject* object) {
  const auto lock = global_critical_region::Acquire();
  Tie(TakeFreeSlot(true), object, 1);
}

void ObjectTable::Hide(XObject* object) {
  const auto lock = global_critical_region::Acquire();
  // The hidden handle comes first, so that the object is never without one: closing its only
  // handle would drop its name and call OnHandlesClosed.
  AddHiddenHandle(object);
  RemoveHandle(object->handle());
}

X_STATUS ObjectTable::DuplicateHandle(u32 handle, u32* handle_out) {
  const object_ref<XObject> object = LookupObject(handle);
  return object ? AddHandle(object.get(), handle_out) : status::kInvalidHandle;
}

X_STATUS ObjectTable::RetainHandle(u32 handle) {
  const auto lock = global_critical_region::Acquire();
  Slot* const slot = FindSlot(handle);
  if (!slot) return status::kInvalidHandle;
  ++slot->open_count;
  return status::kSuccess;
}

X_STATUS ObjectTable::ReleaseHandle(u32 handle) { return Close(handle, 1); }

X_STATUS ObjectTable::RemoveHandle(u32 handle) {
  return Close(handle, std::numeric_limits<u32>::max());
}

// Takes `count` opens off the handle and frees its slot when none are left. With `open_count` at
// 3, a count of 1 leaves 2. Nothing exceeds RemoveHandle's maximum, so that frees the slot at
// once.
X_STATUS ObjectTable::Close(u32 handle, u32 count) {
  object_ref<XObject> object;
  {
    const auto lock = global_critical_region::Acquire();
    Slot* const slot = FindSlot(handle);
    if (!slot) return status::kInvalidHandle;
    if (slot->open_count > count) {
      slot->open_count -= count;
      return status::kSuccess;
    }
    // Takes over the slot's reference, which Untie leaves to its caller. `object` outlives the
    // lock, so the reference is dropped after the lock is.
    object = object_ref<XObject>(slot->object);
    Untie(IndexOf(handle));
    // Revoke leaves slots without an object, and closing those succeeds too.
    if (!object || object->handle() != 0) return status::kSuccess;
  }
  object->OnHandlesClosed();
  return status::kSuccess;
}

// Takes the object away from its handles but leaves their slots open without one, so that the
// numbers are not given out again until they are closed.
void ObjectTable::Revoke(XObject* object) {
  const object_ref<XObject> kept = retain_object(object);
  {
    const auto lock = global_critical_region::Acquire();
    if (object->handle() == 0) return;
    object->owns_guest_record_ = false;  // The guest may have a pointer to it.
    while (object->handle() != 0) {
      const Slot slot = slots_[IndexOf(object->handle())];
      Untie(IndexOf(object->handle()));
      // This takes the slot that was just freed.
      slots_[TakeFreeSlot(slot.is_hidden)].open_count = slot.open_count;
      object->Release();
    }
  }
  object->OnHandlesClosed();
}

object_ref<XObject> ObjectTable::LookupObject(u32 handle, bool already_locked) {
  constexpr u32 kCurrentThread = 0xFFFFFFFE;
  if (handle == kCurrentThread) return retain_object<XObject>(XThread::GetCurrentThread());
  std::unique_lock lock(global_critical_region::mutex(), std::defer_lock);
  if (!already_locked) lock.lock();
  const Slot* const slot = FindSlot(handle);
  return slot ? retain_object(slot->object) : nullptr;
}

std::vector<object_ref<XObject>> ObjectTable::GetObjectsByType(XObject::Type type) {
  // Nobody can close an object of another type, and find its file or memory still in use, while it
  // has a reference here.
  const auto lock = global_critical_region::Acquire();
  std::vector<object_ref<XObject>> objects = GetAllObjects();
  std::erase_if(objects, [type](const auto& object) { return object->type() != type; });
  return objects;
}

std::vector<object_ref<XObject>> ObjectTable::GetAllObjects() {
  std::vector<object_ref<XObject>> objects;
  const auto lock = global_critical_region::Acquire();
  // An object with several handles fills several slots. It is taken only at that of its first
  // handle, so the result has no duplicates.
  for (u32 i = 0; i < slots_.size(); ++i) {
    XObject* const object = slots_[i].object;
    if (object && object->handle() == HandleOf(i)) objects.push_back(retain_object(object));
  }
  return objects;
}

X_STATUS ObjectTable::AddNameMapping(std::string_view name, u32 handle) {
  const auto lock = global_critical_region::Acquire();
  const Slot* const slot = FindSlot(handle);
  if (!slot || !slot->object) return status::kInvalidHandle;
  // Inserted before the old name goes, so that a collision leaves the object with the name it had.
  if (!names_.try_emplace(string_key_case::create(name), slot->object).second) {
    return status::kObjectNameCollision;
  }
  RemoveNameMapping(slot->object->object_name_);
  slot->object->object_name_ = name;
  return status::kSuccess;
}

void ObjectTable::RemoveNameMapping(std::string_view name) {
  const auto lock = global_critical_region::Acquire();
  const auto entry = names_.find(string_key_case(name));
  if (entry == names_.end()) return;
  // `name` may refer to the object's own text, which is therefore cleared last.
  XObject* const object = entry->second;
  names_.erase(entry);
  object->object_name_.clear();
}

X_STATUS ObjectTable::GetObjectByName(std::string_view name, u32* handle_out) {
  const auto lock = global_critical_region::Acquire();
  const auto entry = names_.find(string_key_case(name));
  if (entry == names_.end()) return status::kObjectNameNotFound;
  *handle_out = entry->second->handle();
  // The count goes up, so the caller has to close this handle like one it opened itself.
  return RetainHandle(*handle_out);
}

bool ObjectTable::Save(stream::ByteStream* stream) {
  const auto lock = global_critical_region::Acquire();
  stream->Write(u32(slots_.size()));
  return true;
}

bool ObjectTable::Restore(stream::ByteStream* stream) {
  const auto lock = global_critical_region::Acquire();
  // Keeps the saved slots for RestoreHandles: with the free lists emptied, a table saved with 40
  // slots gives the next new handle slot 40 or a later one.
  slots_.resize(std::max<std::size_t>(slots_.size(), stream->Read<u32>()));
  first_free_.fill(kNone);
  return true;
}

void ObjectTable::Reset() {
  for (const object_ref<XObject>& object : GetAllObjects()) {
    while (object->handle() != 0) RemoveHandle(object->handle());
  }
  slots_.clear();
  first_free_.fill(kNone);
}

u32 ObjectTable::TakeFreeSlot(bool is_hidden) {
  u32& first = first_free_[is_hidden];
  if (first == kNone) {
    slots_.push_back({.is_hidden = is_hidden});
    return u32(slots_.size()) - 1;
  }
  // If 7 is first and links to 3, this returns 7 and makes 3 the first. Slot 7 keeps its old link
  // until Tie overwrites it.
  return std::exchange(first, slots_[first].next);
}

ObjectTable::Slot* ObjectTable::FindSlot(u32 handle) {
  const u32 index = IndexOf(handle);
  // A count of zero marks a free slot. The pointer is good only until `slots_` grows.
  if (handle % 4 != 0 || index >= slots_.size() || !slots_[index].open_count) return nullptr;
  return &slots_[index];
}

// The slot must be off the free lists already. A further handle is linked in behind the first:
// adding c to a, b gives a, c, b.
void ObjectTable::Tie(u32 index, XObject* object, u32 open_count) {
  object->Retain();
  Slot& slot = slots_[index];
  slot.object = object;
  slot.open_count = open_count;
  slot.next = kNone;
  if (object->handle() == 0) {
    object->handle_ = HandleOf(index);
  } else {
    // The first handle stays the first.
    slot.next = std::exchange(slots_[IndexOf(object->handle())].next, index);
  }
}

void ObjectTable::Untie(u32 index) {
  XObject* const object = slots_[index].object;
  const u32 next = slots_[index].next;
  const bool is_hidden = slots_[index].is_hidden;
  // The slot becomes the head of its kind's free list, which Revoke relies on to get it straight
  // back.
  slots_[index] = {.is_hidden = is_hidden, .next = std::exchange(first_free_[is_hidden], index)};
  if (!object) return;
  u32 previous = IndexOf(object->handle());
  if (previous == index) {
    object->handle_ = next == kNone ? 0 : HandleOf(next);
  } else {
    while (slots_[previous].next != index) previous = slots_[previous].next;
    slots_[previous].next = next;
  }

  if (object->handle() != 0) return;
  if (!object->object_name().empty()) RemoveNameMapping(object->object_name());
  const auto entry = records_.find(object->guest_record<void>());
  // AddRecord may have given the record to another object by now, whose entry must stay.
  if (entry != records_.end() && entry->second == object) records_.erase(entry);
}

std::vector<ObjectTable::SavedHandle> ObjectTable::GetHandles(const XObject& object) {
  std::vector<SavedHandle> handles;
  const auto lock = global_critical_region::Acquire();
  u32 index = object.handle() == 0 ? kNone : IndexOf(object.handle());
  for (; index != kNone; index = slots_[index].next) {
    handles.push_back({HandleOf(index), slots_[index].open_count});
  }
  return handles;
}

// Ties either all saved handles or none. For a, b, c and the new handle n, the chain grows from n,
// c to n, b, c and n, a, b, c. Without n, it is again in the order that GetHandles listed.
bool ObjectTable::RestoreHandles(XObject* object, std::span<const SavedHandle> handles) {
  const u32 fresh_handle = object->handle();
  bool free;
  {
    const auto lock = global_critical_region::Acquire();
    free = std::ranges::none_of(handles, [this](const SavedHandle& saved) {
      const u32 index = IndexOf(saved.handle);
      return index >= slots_.size() || slots_[index].object;
    });
    // Each handle is inserted after the new one, so they are added in reverse order.
    for (std::size_t i = free ? handles.size() : 0; i-- > 0;) {
      // Any of them may be the guest's.
      slots_[IndexOf(handles[i].handle)].is_hidden = false;
      Tie(IndexOf(handles[i].handle), object, handles[i].open_count);
    }
  }
  RemoveHandle(fresh_handle);
  return free;
}

object_ref<XObject> ObjectTable::FindRecord(const void* record) {
  const auto lock = global_critical_region::Acquire();
  const auto entry = records_.find(record);
  return entry == records_.end() ? nullptr : retain_object(entry->second);
}

void ObjectTable::AddRecord(const void* record, XObject* object) {
  object_ref<XObject> before;
  {
    const auto lock = global_critical_region::Acquire();
    XObject*& entry = records_[record];
    if (entry != object) before = retain_object(std::exchange(entry, object));
  }
  // The entry already names the new object, so Untie keeps it. The lock is released first, since
  // this may call OnHandlesClosed.
  if (before) RemoveHandle(before->handle());
}

}  // namespace qel::system::util

/*
 * Lets guest code reach kernel objects in two ways, by handle and by the guest address of an
 * object's record, and manages symbolic links. Handles are resolved by the kernel state's object
 * table; record addresses are turned back into host objects by GetNativeObject. The lookups by
 * handle, name and thread id end in GiveReference, which hands out a record and counts it, and
 * ObDereferenceObject takes that count back. Links live in the virtual file system under names
 * that ObjectName has shortened, and opening one wraps its target in an object with a handle.
 */
#include <qel/filesystem/vfs.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/xsymboliclink.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <string>

#include "kernel/xboxkrnl/guest_types.h"

// Handles, references to objects, and symbolic links.

namespace qel::kernel::xboxkrnl {
namespace {

using system::object_ref;
using system::X_KERNEL_GLOBALS;
using system::XObject;
using system::XSymbolicLink;

// Whether the object's type is the one described at the guest address `type`; 0 accepts any type.
bool IsOfType(const XObject& object, u32 type) {
  // Pairs each type record in the guest globals with the host's type. Member pointers allow a
  // constant table although the address of the globals is known only at run time.
  static constexpr struct {
    system::X_OBJECT_TYPE X_KERNEL_GLOBALS::* record;
    XObject::Type type;
  } kTypes[] = {
      {&X_KERNEL_GLOBALS::thread_type, XObject::Type::kThread},
      {&X_KERNEL_GLOBALS::event_type, XObject::Type::kEvent},
      {&X_KERNEL_GLOBALS::mutant_type, XObject::Type::kMutant},
      {&X_KERNEL_GLOBALS::semaphore_type, XObject::Type::kSemaphore},
      {&X_KERNEL_GLOBALS::timer_type, XObject::Type::kTimer},
      {&X_KERNEL_GLOBALS::io_completion_type, XObject::Type::kIOCompletion},
      {&X_KERNEL_GLOBALS::io_file_type, XObject::Type::kFile},
      {&X_KERNEL_GLOBALS::symbolic_link_type, XObject::Type::kSymbolicLink},
  };
  if (type == 0) return true;
  const auto* const globals =
      FromGuest<X_KERNEL_GLOBALS>(system::kernel_state()->GetKernelGuestGlobals());
  // One row must match on both sides. For a thread and the address of event_type, the thread row
  // has the right type but another address, and the event row the right address but another type,
  // so the result is false. An object whose type has no row is accepted only when `type` is 0.
  return std::ranges::any_of(kTypes, [&](const auto& known) {
    return known.type == object.type() &&
           &(globals->*known.record) == FromGuest<system::X_OBJECT_TYPE>(type);
  });
}

// A pointer to an object's record counts as an open handle.
X_STATUS GiveReference(object_ref<XObject> object, MappedPtr<be_u32> object_out) {
  // The record may be created only now, which can fail. It comes before the count is raised, so a
  // failure leaves nothing to undo.
  const u32 record = object->GetOrCreateGuestObject();
  if (!record) return status::kNoMemory;
  // This count stays when the local reference goes away, and keeps the record valid for the guest
  // until ObDereferenceObject releases it.
  object->RetainHandle();
  *object_out = record;
  return status::kSuccess;
}

}  // namespace

std::string_view ObjectName(const X_ANSI_STRING* name) {
  // The object directory of the drives' symbolic links.
  constexpr std::string_view kDrives = "\\??\\";
  std::string_view text = Text(name);
  if (text.starts_with(kDrives)) text.remove_prefix(kDrives.size());
  return text;
}

X_STATUS NtClose_entry(u32 handle) {
  return system::kernel_state()->object_table()->ReleaseHandle(handle);
}
QEL_EXPORT(NtClose)

X_STATUS NtDuplicateObject_entry(u32 handle, MappedPtr<be_u32> handle_out, u32 options) {
  constexpr u32 kCloseSource = 1;
  system::util::ObjectTable& table = *system::kernel_state()->object_table();
  // The duplicate is optional. With no place for it and the close option set, the call merely
  // closes the source.
  if (handle_out) {
    u32 duplicate;
    const X_STATUS result = table.DuplicateHandle(handle, &duplicate);
    // A failed duplication returns before the close below, so the caller keeps its source handle.
    if (result != status::kSuccess) return result;
    *handle_out = duplicate;
  }
  // Only the lowest bit of the options counts here: 1 and 3 both close the source, 2 does not. The
  // source goes last because the duplicate is made from it.
  return options & kCloseSource ? table.ReleaseHandle(handle) : status::kSuccess;
}
QEL_EXPORT(NtDuplicateObject)

X_STATUS ObReferenceObjectByHandle_entry(u32 handle, u32 type, MappedPtr<be_u32> object_out) {
  // Nobody may close the handle before the reference is counted.
  const auto lock = thread::global_critical_region::Acquire();
  auto object = system::kernel_state()->object_table()->LookupObject(handle, true);
  if (!object) return status::kInvalidHandle;
  // The type is checked before a reference is given, so a mismatch leaves the object's count as it
  // was.
  if (!IsOfType(*object, type)) return status::kObjectTypeMismatch;
  return GiveReference(std::move(object), object_out);
}
QEL_EXPORT(ObReferenceObjectByHandle)

X_STATUS ObReferenceObjectByName_entry(MappedPtr<X_ANSI_STRING> name, u32 attributes, u32 type,
                                       u32 parse_context, MappedPtr<be_u32> object_out) {
  system::util::ObjectTable& table = *system::kernel_state()->object_table();
  u32 handle;
  const X_STATUS found = table.GetObjectByName(ObjectName(name.host_address()), &handle);
  if (found != status::kSuccess) return found;
  const X_STATUS result = ObReferenceObjectByHandle_entry(handle, type, object_out);
  // The handle from the lookup only served to reach the object. It is released whether or not the
  // type matched; on success the reference that the guest received has a count of its own.
  table.ReleaseHandle(handle);
  return result;
}
QEL_EXPORT(ObReferenceObjectByName)

X_STATUS ObOpenObjectByPointer_entry(MappedPtr<void> record, MappedPtr<be_u32> handle_out) {
  const auto object = XObject::GetNativeObject(system::kernel_state(), record.host_address());
  if (!object) return status::kInvalidParameter;
  u32 handle;
  const X_STATUS result = system::kernel_state()->object_table()->AddHandle(object.get(), &handle);
  // The guest's variable is written only on success and otherwise keeps its old value.
  if (result == status::kSuccess) *handle_out = handle;
  return result;
}
QEL_EXPORT(ObOpenObjectByPointer)

X_STATUS ObLookupThreadByThreadId_entry(u32 thread_id, MappedPtr<be_u32> object_out) {
  const auto thread = system::kernel_state()->GetThreadByID(thread_id);
  // The caller owes an ObDereferenceObject for the thread that it gets here.
  return thread ? GiveReference(thread, object_out) : status::kInvalidClientId;
}
QEL_EXPORT(ObLookupThreadByThreadId)

X_STATUS ObLookupAnyThreadByThreadId_entry(u32 thread_id, MappedPtr<be_u32> object_out) {
  return ObLookupThreadByThreadId_entry(thread_id, object_out);
}
QEL_EXPORT(ObLookupAnyThreadByThreadId)

void ObReferenceObject_entry(MappedPtr<void> record) {
  const auto object = XObject::GetNativeObject(system::kernel_state(), record.host_address());
  if (object) object->RetainHandle();
}
QEL_EXPORT(ObReferenceObject)

void ObDereferenceObject_entry(MappedPtr<void> record) {
  const auto object = XObject::GetNativeObject(system::kernel_state(), record.host_address());
  // Takes back one count from ObReferenceObject or GiveReference. A record without a host object
  // is ignored, and the guest gets no status that would tell.
  if (object) object->ReleaseHandle();
}
QEL_EXPORT(ObDereferenceObject)

X_STATUS ObCreateSymbolicLink_entry(MappedPtr<X_ANSI_STRING> path,
                                    MappedPtr<X_ANSI_STRING> target) {
  filesystem::VirtualFileSystem& files = *system::kernel_state()->file_system();
  const std::string_view link = ObjectName(path.host_address());
  std::string existing;
  // An existing link keeps its target; the guest has to delete it before it can register another
  // one under the name.
  if (files.FindSymbolicLink(link, existing)) return status::kObjectNameCollision;
  files.RegisterSymbolicLink(link, ObjectName(target.host_address()));
  return status::kSuccess;
}
QEL_EXPORT(ObCreateSymbolicLink)

X_STATUS ObDeleteSymbolicLink_entry(MappedPtr<X_ANSI_STRING> path) {
  const bool found = system::kernel_state()->file_system()->UnregisterSymbolicLink(
      ObjectName(path.host_address()));
  return found ? status::kSuccess : status::kObjectNameNotFound;
}
QEL_EXPORT(ObDeleteSymbolicLink)

X_STATUS NtOpenSymbolicLinkObject_entry(MappedPtr<be_u32> handle_out,
                                        MappedPtr<X_OBJECT_ATTRIBUTES> attributes) {
  system::KernelState* const kernel = system::kernel_state();
  const std::string_view path = ObjectName(attributes.host_address());
  std::string target;
  if (!kernel->file_system()->FindSymbolicLink(path, target)) return status::kObjectNameNotFound;
  // Each open makes a new object with the target found at this moment. NtQuerySymbolicLinkObject
  // reads the target from that object and does not ask the file system again.
  const auto link = system::make_object<XSymbolicLink>(kernel);
  link->Initialize(path, target);
  *handle_out = link->handle();
  return status::kSuccess;
}
QEL_EXPORT(NtOpenSymbolicLinkObject)

X_STATUS NtQuerySymbolicLinkObject_entry(u32 handle, MappedPtr<X_ANSI_STRING> target_out,
                                         MappedPtr<be_u32> length_out) {
  const auto link = LookupObject<XSymbolicLink>(handle);
  if (!link) return status::kInvalidHandle;
  const std::string& target = link->target();
  // Stored before the check for room, so that a caller whose buffer is too small learns the size
  // it needs.
  StoreResult(length_out, static_cast<u32>(target.size()));
  if (target.size() > target_out->maximum_length) return status::kBufferTooSmall;
  std::ranges::copy(target, FromGuest<char>(target_out->buffer));
  // The size has passed the check against the 16-bit maximum, so the cast loses nothing. No
  // terminating zero is written, and a target that fills the buffer exactly is accepted.
  target_out->length = static_cast<u16>(target.size());
  return status::kSuccess;
}
QEL_EXPORT(NtQuerySymbolicLinkObject)

}  // namespace qel::kernel::xboxkrnl

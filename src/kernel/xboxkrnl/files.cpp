/*
 * Carries out the guest's file calls on the virtual file system and turns the outcome into status
 * blocks, events and APCs. Creating, opening and deleting share OpenFile, which checks the
 * options, resolves the root handle and wraps the opened file in an XFile that the guest knows by
 * its handle. Reading, writing and listing share RunTransfer, which looks up the handle, runs the
 * operation on the calling thread and then reports. Both groups fill the status block through
 * StoreStatus, whose order of writes a polling guest relies on.
 */
#include "kernel/xboxkrnl/files.h"

#include <qel/filesystem/vfs.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/xevent.h>
#include <qel/system/xfile.h>
#include <qel/system/xthread.h>
#include <qel/thread/atomic.h>

// Opening, reading, writing and listing. Every transfer is complete when its call returns, and is
// reported in every way that the caller requested.

namespace qel::kernel::xboxkrnl {
namespace {

using filesystem::FileAction;
using filesystem::FileDisposition;
using system::object_ref;
using system::XEvent;
using system::XFile;

// Bits of the options that the guest passes in, so their values are fixed by its interface.
enum CreateOption : u32 {
  kDirectoryFile = 0x1,
  kSynchronousAlert = 0x10,
  kSynchronousNonalert = 0x20,
  kNonDirectoryFile = 0x40,
  kDeleteOnClose = 0x1000,
};

// As a root: the drives.
constexpr u32 kDrivesHandle = 0xFFFFFFFD;

// Fills *file_out only on success. The callers test it to learn whether there is a handle to store
// or to release.
X_STATUS OpenFile(X_OBJECT_ATTRIBUTES* attributes, u32 desired_access, FileDisposition disposition,
                  u32 options, object_ref<XFile>* file_out, FileAction* action_out) {
  const bool is_directory = options & kDirectoryFile;
  // The disposition comes straight from the guest, so a value past the last enumerator is refused
  // before it reaches the file system. Options 0x41 ask for a folder and a non-folder at once and
  // are refused too.
  if (!attributes || disposition > FileDisposition::kOverwriteIf ||
      (is_directory && options & kNonDirectoryFile)) {
    return status::kInvalidParameter;
  }
  object_ref<XFile> root;
  // Neither 0 nor the drives handle stands for an open file, so both leave root null and the name
  // is resolved without a starting entry.
  if (attributes->root_directory != 0 && attributes->root_directory != kDrivesHandle) {
    root = LookupObject<XFile>(attributes->root_directory);
    if (!root) return status::kInvalidHandle;
  }
  system::KernelState* const kernel = system::kernel_state();
  filesystem::File* file;
  const X_STATUS result = kernel->file_system()->OpenFile(
      root ? root->entry() : nullptr, ObjectName(attributes), disposition, desired_access,
      is_directory, options & kNonDirectoryFile, &file, action_out);
  if (result != status::kSuccess) return result;
  // No XFile refers to the file yet, so an error exit from here on has to destroy it, or it would
  // stay open.
  if (is_directory && !file->entry()->is_directory()) {
    file->Destroy();
    return status::kNotADirectory;
  }
  // Marking comes before the XFile exists, so a refusal, as for a folder with children, fails the
  // whole open and the guest gets no handle.
  const X_STATUS marked =
      options & kDeleteOnClose ? MarkForDeletion(file->entry()) : status::kSuccess;
  if (marked != status::kSuccess) {
    file->Destroy();
    return marked;
  }
  // Either bit makes the file synchronous; which of the two it was is not kept.
  const bool synchronous = options & (kSynchronousAlert | kSynchronousNonalert);
  *file_out = XFile::Create(kernel, file, synchronous);
  return status::kSuccess;
}

// The ways in which the caller of a transfer is notified of its completion.
struct Completion {
  // RunTransfer clears the two lowest bits, so 1 to 3 mean no event, just as 0 does.
  u32 event_handle;
  u32 routine;
  u32 context;
  MappedPtr<X_IO_STATUS_BLOCK> io_status;
};

// Runs `transfer(file, &byte_count)` and reports its result.
template <typename Transfer>
X_STATUS RunTransfer(u32 file_handle, const Completion& completion, Transfer transfer) {
  // The lowest bits of a handle are the caller's own, as are those of a routine.
  constexpr u32 kCallerBits = 3;
  const auto file = LookupObject<XFile>(file_handle);
  // For example, 0x1007 becomes 0x1004.
  const u32 event_handle = completion.event_handle & ~kCallerBits;
  const auto event = LookupObject<XEvent>(event_handle);
  // A bad handle ends the call before anything is reported: block, event and APC queue stay
  // untouched.
  if (!file || (event_handle && !event)) return status::kInvalidHandle;
  // Otherwise a signal left over from an earlier transfer could be taken for the completion of
  // this one.
  if (event) event->Reset();
  u32 byte_count = 0;
  const X_STATUS result = transfer(*file, &byte_count);
  // The block is filled before the event is set, because a thread woken by the event may read it
  // at once.
  StoreStatus(completion.io_status.host_address(), result, byte_count);
  if (event) event->Set(0, false);
  const u32 routine = completion.routine & ~kCallerBits;
  // A failed transfer still fills the block and sets the event, but its routine is not queued.
  if (routine && !status::Failed(result)) {
    system::XThread::GetCurrentThread()->EnqueueApc(routine, completion.context,
                                                    completion.io_status, 0);
  }
  return result;
}

// The start offset of a transfer.
u64 ToOffset(MappedPtr<be_u64> offset) { return offset ? u64{*offset} : XFile::kCurrentPosition; }

}  // namespace

// The information field swaps its bytes on assignment. The status goes through a raw atomic store
// instead, so it is swapped by hand.
void StoreStatus(X_IO_STATUS_BLOCK* block, X_STATUS status, u32 information) {
  if (!block) return;
  block->information = information;
  // Stored last, because the guest may poll it before it reads the rest.
  thread::atomic_store_release(static_cast<i32>(byte_swap(status)),
                               reinterpret_cast<volatile i32*>(&block->status));
}

X_STATUS MarkForDeletion(filesystem::Entry* entry) {
  if (entry->is_read_only() || !entry->parent()) return status::kAccessDenied;
  if (entry->HasChildren()) return status::kDirectoryNotEmpty;
  entry->set_delete_on_close(true);
  return status::kSuccess;
}

X_STATUS NtCreateFile_entry(MappedPtr<be_u32> handle_out, u32 desired_access,
                            MappedPtr<X_OBJECT_ATTRIBUTES> attributes,
                            MappedPtr<X_IO_STATUS_BLOCK> io_status,
                            MappedPtr<be_u64> allocation_size, u32 file_attributes,
                            u32 share_access, FileDisposition disposition, u32 options) {
  object_ref<XFile> file;
  // Reported when OpenFile fails before the file system is asked, for instance over an invalid
  // root handle.
  FileAction action = FileAction::kDoesNotExist;
  const X_STATUS result =
      OpenFile(attributes.host_address(), desired_access, disposition, options, &file, &action);
  // A failed open stores 0, so the guest does not go on with an old value.
  StoreResult(handle_out, file ? file->handle() : 0);
  StoreStatus(io_status.host_address(), result, static_cast<u32>(action));
  return result;
}
QEL_EXPORT(NtCreateFile)

X_STATUS NtOpenFile_entry(MappedPtr<be_u32> handle_out, u32 desired_access,
                          MappedPtr<X_OBJECT_ATTRIBUTES> attributes,
                          MappedPtr<X_IO_STATUS_BLOCK> io_status, u32 share_access, u32 options) {
  return NtCreateFile_entry(handle_out, desired_access, attributes, io_status, nullptr, 0,
                            share_access, FileDisposition::kOpen, options);
}
QEL_EXPORT(NtOpenFile)

X_STATUS NtReadFile_entry(u32 file_handle, u32 event_handle, u32 apc_routine, u32 apc_context,
                          MappedPtr<X_IO_STATUS_BLOCK> io_status, u32 buffer, u32 length,
                          MappedPtr<be_u64> offset) {
  // RunTransfer calls the lambda before it returns, so capturing the parameters by reference is
  // enough. Deferring the call would require copies.
  return RunTransfer(file_handle, {event_handle, apc_routine, apc_context, io_status},
                     [&](XFile& file, u32* byte_count) {
                       return file.Read(buffer, length, ToOffset(offset), byte_count, apc_context);
                     });
}
QEL_EXPORT(NtReadFile)

X_STATUS NtWriteFile_entry(u32 file_handle, u32 event_handle, u32 apc_routine, u32 apc_context,
                           MappedPtr<X_IO_STATUS_BLOCK> io_status, u32 buffer, u32 length,
                           MappedPtr<be_u64> offset) {
  return RunTransfer(file_handle, {event_handle, apc_routine, apc_context, io_status},
                     [&](XFile& file, u32* byte_count) {
                       return file.Write(buffer, length, ToOffset(offset), byte_count, apc_context);
                     });
}
QEL_EXPORT(NtWriteFile)

X_STATUS NtFlushBuffersFile_entry(u32 file_handle, MappedPtr<X_IO_STATUS_BLOCK> io_status) {
  const auto file = LookupObject<XFile>(file_handle);
  // Here an invalid handle is also written to the block, unlike in RunTransfer.
  const X_STATUS result = file ? file->Flush() : status::kInvalidHandle;
  StoreStatus(io_status.host_address(), result, 0);
  return result;
}
QEL_EXPORT(NtFlushBuffersFile)

X_STATUS NtQueryDirectoryFile_entry(u32 file_handle, u32 event_handle, u32 apc_routine,
                                    u32 apc_context, MappedPtr<X_IO_STATUS_BLOCK> io_status,
                                    MappedPtr<system::X_FILE_DIRECTORY_INFORMATION> info,
                                    u32 length, MappedPtr<X_ANSI_STRING> pattern, u32 restart) {
  return RunTransfer(file_handle, {event_handle, apc_routine, apc_context, io_status},
                     [&](XFile& file, u32* byte_count) {
                       // A null record is passed on with a length of 0, whatever length the guest
                       // gave.
                       const X_STATUS result =
                           file.QueryDirectory(info.host_address(), info ? length : 0,
                                               Text(pattern.host_address()), restart != 0);
                       // Only success leaves a record to measure; otherwise the count is still 0.
                       if (result == status::kSuccess)
                         *byte_count = sizeof(*info) + info->file_name_length;
                       return result;
                     });
}
QEL_EXPORT(NtQueryDirectoryFile)

X_STATUS NtDeleteFile_entry(MappedPtr<X_OBJECT_ATTRIBUTES> attributes) {
  constexpr u32 kDelete = 0x10000;
  object_ref<XFile> file;
  FileAction action;
  // Deletes by opening with delete-on-close and letting go again. Neither folder option is given,
  // so files and folders both qualify, and MarkForDeletion decides whether the entry may go.
  const X_STATUS result = OpenFile(attributes.host_address(), kDelete, FileDisposition::kOpen,
                                   kDeleteOnClose, &file, &action);
  // The guest never learns this handle, so it is released here; otherwise the file would stay open
  // and the deletion would not happen.
  if (file) file->ReleaseHandle();
  return result;
}
QEL_EXPORT(NtDeleteFile)

// A transfer that did not happen must not look like one that did.
QEL_EXPORT_STUB_RESULT(NtReadFileScatter, status::kNotImplemented)
QEL_EXPORT_STUB_RESULT(NtWriteFileGather, status::kNotImplemented)
QEL_EXPORT_STUB_RESULT(NtDeviceIoControlFile, status::kNotImplemented)

}  // namespace qel::kernel::xboxkrnl
